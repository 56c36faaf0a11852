/*
 * Checks how the stored workspace folder and recent list are read and changed, using plain
 * settings objects without a host or a disk.
 */
import { expect, test } from 'vitest'
import { getWorkspace, listRecentItems, pushRecentItem, setWorkspaceRoot } from './workspace-settings'

// "C:\" has the single segment "C:", while "/" has none and so is its own name. Blank, relative
// and non-text values count as no folder, so both fields are null.
test.each([
  ['C:\\src\\Fleet\\', 'Fleet'],
  ['/src/Fleet', 'Fleet'],
  ['C:\\', 'C:'],
  ['/', '/'],
  ['  ', null],
  ['src/Fleet', null],
  [7, null],
])('the workspace root %j is called %s', (workspaceRoot, name) =>
  expect(getWorkspace({ workspaceRoot })).toEqual({ root: name && workspaceRoot, name }),
)

test('an opened folder moves to the top of the recent list, without duplicates in another spelling', () => {
  // The first path and the opened folder both compare as "c:/src/fleet". The last three entries
  // are invalid and vanish when the list is written back.
  const before = {
    other: 1,
    recentItems: [
      { path: 'C:/SRC/fleet', kind: 'folder' },
      { path: 'C:/a.xpp', kind: 'file' },
      { path: 'C:/b.xpp', kind: 'sheet' },
      { path: ' ', kind: 'file' },
      null,
    ],
  }
  expect(setWorkspaceRoot(before, ' C:\\src\\Fleet\\ ')).toEqual({
    other: 1,
    workspaceRoot: 'C:\\src\\Fleet\\',
    recentItems: [
      { path: 'C:\\src\\Fleet\\', kind: 'folder' },
      { path: 'C:/a.xpp', kind: 'file' },
    ],
  })
  expect(() => setWorkspaceRoot(before, ' ')).toThrow('workspace folder path must be a non-empty string')
  expect(() => setWorkspaceRoot(before, 'src')).toThrow("isn't a whole path")
})

test('the eleventh item pushes the oldest out', () => {
  let settings = {}
  // The list holds ten items, so adding "/11" drops "/1".
  for (let item = 1; item <= 11; item++) settings = pushRecentItem(settings, `/${item}`, 'file')
  const paths = listRecentItems(settings).map(({ path }) => path)
  expect(paths).toEqual(['/11', '/10', '/9', '/8', '/7', '/6', '/5', '/4', '/3', '/2'])
})
