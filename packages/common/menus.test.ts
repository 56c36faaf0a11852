/*
 * Checks how the folder rows of the File menu follow the workspace state: which are enabled and
 * what the recent items send.
 */
import { expect, test } from 'vitest'
import { buildWorkspaceMenuSpec, type MenuSpecEntry } from './menus'

const noWorkspace = { workspace: { root: null }, recents: [] }

/**
 * Drops the separators and narrows the type, so that the tests can pick rows by position.
 */
const rowsOf = (entries: MenuSpecEntry[]) => entries.flatMap((entry) => (entry.separator ? [] : [entry]))

test('without a workspace nothing can be closed or cleared', () => {
  // The skipped first row is Open Folder…, which doesn't depend on the state.
  const [, recent, close] = rowsOf(buildWorkspaceMenuSpec(noWorkspace))
  expect(close).toMatchObject({ label: 'Close Folder', enabled: false })
  expect(recent?.submenu).toEqual([
    { label: 'Clear Recently Opened', channel: 'menu:workspace-clear-recent', enabled: false },
  ])
})

test('recent folders and files open by their path, newest first', () => {
  const [, recent, close] = rowsOf(
    buildWorkspaceMenuSpec({
      workspace: { root: 'C:/src' },
      recents: [
        { path: 'C:/src', kind: 'folder' },
        { path: 'C:/a.xpp', kind: 'file' },
      ],
    }),
  )
  expect(close?.enabled).toBe(true)
  // The separator before the clear row is there only if something is recent.
  expect(recent?.submenu).toEqual([
    { label: 'C:/src', channel: 'menu:workspace-open-recent', args: ['C:/src'] },
    { label: 'C:/a.xpp', channel: 'menu:workspace-open-file', args: ['C:/a.xpp'] },
    { separator: true },
    { label: 'Clear Recently Opened', channel: 'menu:workspace-clear-recent', enabled: true },
  ])
})
