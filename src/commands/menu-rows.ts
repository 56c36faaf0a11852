import { buildAppMenuSpecs, type MenuSpecEntry, type MenuSpecRow } from '@tarn-forge/common/menus'

const rows = new Map<string, MenuSpecRow>()
for (const { entries } of buildAppMenuSpecs({ workspace: { root: null }, recents: [] })) collect(entries)

function collect(entries: MenuSpecEntry[]) {
  for (const row of entries) {
    if (row.separator) continue
    const key = row.channel ?? row.role
    if (key && !rows.has(key)) rows.set(key, row)
    collect(row.submenu ?? [])
  }
}

/** Returns the menu row with this channel or role; throws if there is none. */
export function menuRow(channel: string): MenuSpecRow {
  const row = rows.get(channel)
  if (!row) throw new Error(`no menu has a row for "${channel}"`)
  return row
}

/** Returns the shortcut that is displayed beside the row. */
export function menuKey(channel: string): string | undefined {
  const { accelerator, keyHint = accelerator } = menuRow(channel)
  return keyHint
}
