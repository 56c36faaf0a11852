import { type ShortcutArea, type ShortcutRow, shortcutAreas } from '../commands/shortcut-table'

/** Ignores spaces, "+" and case, so "ctrl k" finds "Ctrl+K". */
export function filterShortcuts(rows: readonly ShortcutRow[], query: string): ShortcutRow[] {
  const normalizedQuery = normalizeShortcutText(query)
  return rows.filter(({ command, keys, area, id }) =>
    [command, keys, area, id].some((text) => normalizeShortcutText(text).includes(normalizedQuery)),
  )
}

/** Returns the groups in the order of `shortcutAreas`, omitting empty ones. */
export function groupShortcutsByArea(
  rows: readonly ShortcutRow[],
): { area: ShortcutArea; rows: ShortcutRow[] }[] {
  return shortcutAreas
    .map((area) => ({ area, rows: rows.filter((row) => row.area === area) }))
    .filter((group) => group.rows.length > 0)
}

const normalizeShortcutText = (text: string) => text.toLowerCase().replace(/[\s+]/g, '')
