import { listMenuRows, type MenuSpec, type MenuSpecRow } from '@tarn-forge/common/menus'

const menuByRow = listMenuRows()

/** Every row of the menus, except the recent files and folders. */
export const menuRows: readonly MenuSpecRow[] = [...menuByRow.keys()]

/** Returns the first menu that has the row. */
export const menuOf = (row: MenuSpecRow): MenuSpec => menuByRow.get(row)!

/** Returns the first menu row with this channel; throws if there is none. */
export function menuRow(channel: string): MenuSpecRow {
  const row = menuRows.find((row) => row.channel === channel)
  if (!row) throw new Error(`no menu has a row for "${channel}"`)
  return row
}

/** Returns the shortcut that is displayed beside the row. */
export const shortcutOf = ({ accelerator, keyHint = accelerator }: MenuSpecRow): string | undefined => keyHint

export const menuKey = (channel: string): string | undefined => shortcutOf(menuRow(channel))
