/*
 * Runs the search and the grouping on the real shortcut table, so changes to its rows can require
 * changes here.
 */
import { expect, test } from 'vitest'
import { shortcutTable } from '../commands/shortcut-table'
import { filterShortcuts, groupShortcutsByArea } from './filter-shortcuts'

test.each([
  ['CTRL+SHIFT+B', ['build.buildModel', 'build.buildModelModelMenu']],
  ['save all', ['file.saveAll']],
  ['ctrl k z', ['view.zenMode']],
  ['nothing like it', []],
])('"%s" finds %o', (query, ids) => {
  expect(filterShortcuts(shortcutTable, query).map(({ id }) => id)).toEqual(ids)
})

// The query shrinks to an empty string, which every text contains. Comparing sets leaves the order
// of rows out of the test.
test('a query of only separators lists every shortcut, grouped by area', () => {
  const groups = groupShortcutsByArea(filterShortcuts(shortcutTable, ' + '))
  expect(groups.map(({ area }) => area)).toEqual(['Workbench', 'Editor', 'Tabs', 'View', 'Debug', 'Chat'])
  expect(new Set(groups.flatMap(({ rows }) => rows))).toEqual(new Set(shortcutTable))
})
