/*
 * Sends `fsops:` requests to the explorer service on a test host and checks the replies, the disk,
 * the broadcasts and the re-indexing. The service works on real temporary folders, while the
 * recycle bin, the reveal call and the index functions are mocks. Each test calls `setUp` itself,
 * so folders and mocks are not shared.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import type { FolderChange } from './channels'
import { startExplorerService } from './start'

/** The metadata root is the folder AOT of the browse root. */
function setUp(files: Record<string, string>) {
  const root = tempFolder(files)
  // Really deletes the entry, so that a test can check the disk after a removal.
  const moveToRecycleBin = vi.fn(async (path: string) => removePathSync(path))
  const reveal = vi.fn(async () => {})
  const host = testHost({ workspaceRoot: root }, { moveToRecycleBin, reveal })
  const reindexFiles = vi.fn(async () => {})
  const reindexPackages = vi.fn(async (_packages: string[]) => {})
  startExplorerService(host, {
    // Read anew at each call, so a test that replaces the open workspace also moves the browse
    // root.
    getCurrentWorkspace: () => host.openContext.current().workspace,
    getAotRoot: () => join(root, 'AOT'),
    reindexFiles,
    reindexPackages,
    onFilesChanged() {},
  })
  return { ...host, root, moveToRecycleBin, reveal, reindexFiles, reindexPackages }
}

test('a workspace folder that is gone is named in words', async () => {
  const { root, request } = setUp({})
  removePathSync(root)
  expect(await request('fsops:list', '')).toEqual({ ok: false, error: `the folder ${root} does not exist` })
})

test('folders come first, then files by name; hidden ones stay hidden', async () => {
  const { root, request } = setUp({
    'b/x': '',
    'B.txt': '',
    'a.txt': '',
    '.git/x': '',
    'é.txt': '',
    'f.txt': '',
  })
  // The link is listed as a file although it leads to a folder, because `isDirectory()` describes
  // the link itself. Junctions need no special rights on Windows, and other platforms ignore the
  // type.
  symlinkSync('b', join(root, 'c'), 'junction')
  const { entries } = (await request('fsops:list', '')) as { entries: { name: string; kind: string }[] }
  // By character code, `B.txt` would come before `a.txt` and `é.txt` after `f.txt`; the collator
  // orders them as letters.
  expect(entries.map(({ name, kind }) => `${kind} ${name}`)).toEqual([
    'dir b',
    'file a.txt',
    'file B.txt',
    'file c',
    'file é.txt',
    'file f.txt',
  ])
})

test('a deletion that outlasts the open folder removes nothing from the views of the next one', async () => {
  const { root, request, pushes, openContext, moveToRecycleBin } = setUp({ 'docs/a': '' })
  const next = tempFolder({ 'docs/a': '' })
  // The workspace changes while the deletion is under way. The deleted path is then outside the
  // new root, so the broadcast is a plain refresh without `removed`. Naming `a` would drop the
  // file of the same name from the next folder's view, where it still exists.
  moveToRecycleBin.mockImplementationOnce(async (path) => {
    openContext.replace({ workspace: { root: next, name: 'next' } })
    removePathSync(path)
  })
  await request('fsops:remove', 'docs/a')
  expect([root, next].map((folder) => existsSync(join(folder, 'docs/a')))).toEqual([false, true])
  expect(pushes).toEqual([['fsops:changed', { parent: '' }]])
})

test('every change is broadcast, and re-indexed if it is under the metadata root', async () => {
  const { root, request, pushes, reindexFiles, reindexPackages } = setUp({ 'AOT/Pkg/a': '', 'docs/a': '' })
  // Empties the recorded pushes, so each call returns just the broadcasts since the previous one.
  const changes = () => pushes.splice(0).map(([, change]) => (change as FolderChange).parent)

  expect(await request('fsops:createFile', 'AOT/Pkg', 'Foo.xml')).toEqual({ ok: true })
  expect(changes()).toEqual(['AOT/Pkg'])
  // The index takes paths relative to the metadata root, so `AOT/Pkg/Foo.xml` arrives as
  // `Pkg/Foo.xml`.
  expect(reindexFiles.mock.calls).toEqual([[[join('Pkg', 'Foo.xml')]]])

  expect(await request('fsops:createFolder', 'docs', 'new')).toEqual({ ok: true })
  expect(await request('fsops:rename', 'docs/new', 'old')).toEqual({ ok: true })
  expect(await request('fsops:remove', 'docs/old')).toEqual({ ok: true, trashed: true })
  expect(changes()).toEqual(['docs', 'docs', 'docs'])
  // `docs` is outside the metadata root, so `reindex` is left with no paths and returns early.
  expect(reindexPackages).not.toHaveBeenCalled()

  expect(await request('fsops:remove', 'AOT/Pkg', true)).toEqual({ ok: true, trashed: false })
  // Deleting an entry that is already gone still succeeds, and is broadcast and re-indexed again.
  expect(await request('fsops:remove', 'AOT/Pkg', true)).toEqual({ ok: true, trashed: false })
  expect(await request('fsops:remove', 'docs', true)).toEqual({ ok: true, trashed: false })
  expect(changes()).toEqual(['AOT', 'AOT', ''])
  // The package is the first segment of the relative path, so removing the package folder itself
  // still rescans `Pkg`.
  expect(reindexPackages.mock.calls).toEqual([[['Pkg']], [['Pkg']]])
  expect(readdirSync(root)).toEqual(['AOT'])
})

// The rows fail at different stages: `7` at the argument check, `..` when the path is resolved,
// `out` when its real path is compared with the root, and `CON` at the name check.
test.each([
  ['list', [7], 'expected a path or name as text'],
  ['list', ['..'], 'path escapes the workspace root: ..'],
  ['list', ['out'], 'path escapes the workspace root: out'],
  ['readFile', ['a'], 'not a file'],
  ['readFile', ['big'], 'file too large to open here'],
  ['readFile', ['out/secret'], 'path escapes the workspace root: out/secret'],
  ['createFile', ['a', 'x'], 'already exists'],
  ['createFile', ['..', 'x'], 'path escapes the workspace root: ..'],
  ['createFile', ['', 'CON'], '"CON" is a reserved Windows device name'],
  ['createFolder', ['out', 'x'], 'path escapes the workspace root: out'],
  ['rename', ['a/x', 'y'], '"y" already exists'],
  ['rename', ['a/x', '../y'], 'name must be a single path segment (no / or \\)'],
  ['rename', ['.', 'y'], 'cannot rename the root'],
  ['remove', ['', true], 'cannot delete the root'],
  ['remove', ['out/secret', true], 'path escapes the workspace root: out/secret'],
  ['reveal', ['../x'], 'path escapes the workspace root: ../x'],
])('%s %j is refused: %s', async (operation, args, error) => {
  const outside = tempFolder({ secret: 'kept' })
  // `big` has 10,485,761 bytes, one more than the cap; a file of exactly 10,485,760 would be read.
  const { root, request, pushes } = setUp({
    'a/x': 'kept',
    'a/y/z': '',
    big: 'x'.repeat(10 * 1024 * 1024 + 1),
  })
  symlinkSync(outside, join(root, 'out'), 'junction')
  expect(await request(`fsops:${operation}`, ...args)).toEqual({
    ok: false,
    error: expect.stringContaining(error),
  })
  expect(pushes).toEqual([])
  expect(readFileSync(join(root, 'a/x'), 'utf8')).toBe('kept')
  expect(readdirSync(outside)).toEqual(['secret'])
})

test('the broadcast names the renamed or removed entry', async () => {
  const { root, request, pushes } = setUp({ 'docs/a/x': '' })
  // On Windows, `isTaken` finds an entry at `docs/A`, but the names differ only in case and the
  // inode number is the same, so the rename goes ahead.
  await request('fsops:rename', 'docs/a', 'A') // On Windows both names refer to the same entry.
  const renamed = { from: join(root, 'docs/a'), to: join(root, 'docs/A') }
  await request('fsops:remove', 'docs/A')
  // A single rename push means that `realNames` returned null; in a folder reached through a link,
  // a second push would carry the real paths.
  expect(pushes).toEqual([
    ['fsops:changed', { parent: 'docs', renamed }],
    ['fsops:changed', { parent: 'docs', removed: 'A' }],
  ])
})

test('removing a link keeps its target', async () => {
  const outside = tempFolder({ secret: '' })
  const { root, request } = setUp({ a: '' })
  symlinkSync(outside, join(root, 'out'), 'junction')
  // `locate` checks the folder that holds the link, not the target, so `out` can be removed
  // although `list` refuses it.
  expect(await request('fsops:remove', 'out', true)).toEqual({ ok: true, trashed: false })
  expect([readdirSync(root), readdirSync(outside)]).toEqual([['a'], ['secret']])
})

test('without a recycle bin nothing is removed', async () => {
  const { root, request, moveToRecycleBin, pushes } = setUp({ a: '' })
  // The rejection is rethrown before `publishChanges` runs, so no view drops an entry that is
  // still there.
  moveToRecycleBin.mockRejectedValue(new Error('full'))
  expect(await request('fsops:remove', 'a')).toEqual({ ok: false, error: 'recycle bin unavailable (full)' })
  expect(existsSync(join(root, 'a'))).toBe(true)
  expect(pushes).toEqual([])
})

test('each operation uses the current workspace folder', async () => {
  const { root, request, openContext, reveal } = setUp({ 'a/x': '' })
  mkdirSync(join(root, 'other'))
  writeFileSync(join(root, 'other', 'x'), '')
  const open = (folder: string | null) => openContext.replace({ workspace: { root: folder, name: folder } })
  open(join(root, 'other'))
  await request('fsops:remove', 'x')
  expect(readdirSync(join(root, 'other'))).toEqual([])
  // With no workspace folder, the browse root falls back to the metadata root, and the empty path
  // means that root itself.
  open(null)
  await request('fsops:reveal', '')
  expect(reveal).toHaveBeenCalledWith(join(root, 'AOT'))
})
