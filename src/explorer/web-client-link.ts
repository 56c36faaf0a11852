import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'

export type WebClientElement = Pick<IndexElementRow, 'name' | 'type'>

/** `note` explains which menu item was chosen when there were several. */
export type WebClientLink = Result<{ url: string; note?: string }>

/** The web client can open a form only through a display menu item; `menuItems` are those found that target it. */
export function webClientLink(
  baseUrl: string,
  { name, type }: WebClientElement,
  menuItems: string[] = [],
  isIndexComplete = true,
): WebClientLink {
  const link = (item: string, extraQuery = '') => `${baseUrl}/?mi=${encodeURIComponent(item)}${extraQuery}`
  if (type === 'AxTable') {
    return { ok: true, url: link('SysTableBrowser', `&tableName=${encodeURIComponent(name)}`) }
  }
  if (type === 'AxMenuItemDisplay') return { ok: true, url: link(name) }

  const candidates = [...new Set(menuItems)].sort((a, b) => a.localeCompare(b))
  const sameName = candidates.find((item) => item.toLowerCase() === name.toLowerCase())
  const chosen = sameName ?? candidates[0]
  if (chosen === undefined) {
    if (!isIndexComplete)
      return refuse(
        `no display menu item that targets form ${name} is indexed yet — try again once the index is complete`,
      )
    return refuse(
      `no display menu item targets form ${name} — the web client can only open forms through a display menu item (create one first)`,
    )
  }
  const isAmbiguous = !sameName && candidates.length > 1
  const note = isAmbiguous ? `several display menu items target this form; using ${chosen}` : undefined
  return { ok: true, url: link(chosen), note }
}
