import { refuse } from '@tarn-forge/common/ipc-result'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'

export type Element = Pick<IndexElementRow, 'name' | 'type'>

/** `note` tells of a choice that the user may not expect. */
export type WebClientLink = { ok: true; url: string; note?: string } | { ok: false; reason: string }

/** The web client opens forms through a display menu item only; `menuItems` are those that lead to the form. */
export function webClientLink(
  baseUrl: string,
  { name, type }: Element,
  menuItems: string[] = [],
): WebClientLink {
  const link = (item: string, more = '') => `${baseUrl}/?mi=${encodeURIComponent(item)}${more}`
  if (type === 'AxTable') {
    return { ok: true, url: link('SysTableBrowser', `&tableName=${encodeURIComponent(name)}`) }
  }
  if (type === 'AxMenuItemDisplay') return { ok: true, url: link(name) }

  const candidates = [...new Set(menuItems)].sort((a, b) => a.localeCompare(b))
  const namesake = candidates.find((item) => item.toLowerCase() === name.toLowerCase())
  const chosen = namesake ?? candidates[0]
  if (chosen === undefined) {
    return refuse(
      `no display menu item targets form ${name} — the web client can only open forms through a display menu item (create one first)`,
    )
  }
  const isAmbiguous = !namesake && candidates.length > 1
  const note = isAmbiguous ? `several display menu items target this form; using ${chosen}` : undefined
  return { ok: true, url: link(chosen), note }
}
