/*
 * Exercises the document requests from end to end: a test host passes each request to the handlers
 * that `startFilesService` registers, and the files lie in a temporary folder. The index is a
 * mock, and single tests replace the dialogs. The tests therefore check three things: what ends up
 * on disk, what the index or the dialog was given, and which result or error the page gets.
 */
import { execFileSync } from 'node:child_process'
import { linkSync, readFileSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { textHash } from '@tarn-forge/common/text-hash'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { onReplacing } from '../disk/replace-file'
import type { DesktopShell } from '../shell/desktop-shell'
import { testHost } from '../testing/test-host'
import { startFilesService } from './start'

/**
 * Starts the service over a temporary folder that holds `files`. Paths given to `save` and
 * `textOf` are relative to that folder, not to the metadata root, so a file meant for the index
 * has to begin with `AOT/`.
 */
function setUp(files: Record<string, string> = {}, shell: Partial<DesktopShell> = {}) {
  const root = tempFolder(files)
  const host = testHost({}, shell)
  const reindexFiles = vi.fn(async (relPaths: string[]) => ({ indexed: relPaths.length }))
  const { autoSave } = startFilesService(host, {
    getCurrentWorkspace: () => ({ root: join(root, 'workspace') }),
    // `join` keeps the trailing slash, so the tests run with a root that ends in a separator.
    getAotRoot: () => join(root, 'AOT/'),
    reindexFiles,
    onSaved() {},
    reportFileChanges() {},
  })
  const save = (path: string, ...args: unknown[]) =>
    host.request('file:save', fsPathToCanonicalUri(join(root, path)), ...args)
  return {
    ...host,
    root,
    save,
    reindexFiles,
    autoSave,
    textOf: (path: string) => readFileSync(join(root, path), 'utf8'),
  }
}

const isWindows = process.platform === 'win32'
/** Canonical URIs use a lower-case drive letter. */
const lowerCaseDrive = (path: string) => path.replace(/^[A-Z]:/, (drive) => drive.toLowerCase())

// Each name has a character that is special in a URI or may need escaping. `50%25` is the literal
// folder name: decoded once too often, it would become `50%`. Windows doesn't allow `?` in names.
test.each(['C#', '50%25', ...(isWindows ? [] : ['what?']), 'é b', 'a+b&c'])(
  'a file is saved in a folder named %s',
  async (name) => {
    const path = `AOT/${name}/Foo.xml`
    const { root, save, reindexFiles, textOf } = setUp({ [path]: 'old' })
    expect(await save(path, 'new')).toEqual({ fsPath: lowerCaseDrive(join(root, path)), reindexed: 1 })
    expect(textOf(path)).toBe('new')
    expect(reindexFiles.mock.calls).toEqual([[[join(name, 'Foo.xml')]]])
  },
)

test('an unescaped "#" in a URI is part of the path', async () => {
  const { root, request, textOf } = setUp({ 'C#/Foo.xml': 'old' })
  // The URI is put together by hand so that the `#` arrives unescaped.
  await request('file:save', `file://${root}/C#/Foo.xml`, 'new')
  expect(textOf('C#/Foo.xml')).toBe('new')
})

test('only files under the metadata root are indexed, and a missing index does not fail the save', async () => {
  // `AOT2` shares its first letters with the metadata root but lies beside it, so nothing in it
  // may reach the index.
  const { save, reindexFiles, status, textOf } = setUp({ 'AOT2/a': '', 'AOT/a': '' })
  expect(await save('AOT2/a', 'x')).toMatchObject({ reindexed: 0 })
  expect(reindexFiles).not.toHaveBeenCalled()

  reindexFiles.mockRejectedValue(new Error('not indexed yet'))
  expect(await save('AOT/a', 'x')).toMatchObject({ reindexed: 0 })
  expect(textOf('AOT/a')).toBe('x')
  expect(status.channelEntries('aot').at(-1)?.msg).toBe('re-index of a failed: not indexed yet')
})

test('a save does not wait for an index that is busy', async () => {
  const { save, reindexFiles } = setUp({ 'AOT/a': '' })
  // This promise never settles, so the result can only come from the time limit, which reports 0
  // files.
  reindexFiles.mockReturnValue(new Promise(() => {}))
  expect(await save('AOT/a', 'x')).toMatchObject({ reindexed: 0 })
})

test('saving fails for a non-file URI or a missing folder', async () => {
  const { request, save } = setUp()
  await expect(request('file:save', 'untitled:Untitled-1', 'x')).rejects.toThrow(
    'cannot save non-file URI: untitled:Untitled-1',
  )
  await expect(save('gone/Foo.xml', 'x')).rejects.toThrow('no such file or folder')
})

test.skipIf(isWindows)('saving over a FIFO or a link to a device fails instead of blocking', async () => {
  const { root, save } = setUp()
  // Opening a FIFO without a writer blocks, and `/dev/zero` has no end, so both must be turned
  // away before their text is read.
  execFileSync('mkfifo', [join(root, 'Pipe.xml')])
  symlinkSync('/dev/zero', join(root, 'Device.xml'))
  await expect(save('Pipe.xml', 'x', textHash(''))).rejects.toThrow('Pipe.xml is not a file')
  await expect(save('Device.xml', 'x')).rejects.toThrow('Device.xml is not a file')
})

test('the backup of an interrupted save is logged at the next start', async () => {
  const dataFolder = tempFolder({
    'Recovery/tarn-forge-save-1/original-path.txt': '/AOT/Foo.xml',
    'Recovery/tarn-forge-save-1/old.xml': '',
  })
  const { status } = setUp({}, { dataFolder })
  // The search for interrupted saves isn't awaited by the start, so its entry can appear after
  // `setUp` has returned. The dot in `AOT.Foo` matches the path separator of either platform.
  await expect
    .poll(() => status.channelEntries('aot'))
    .toMatchObject([{ level: 'warn', msg: expect.stringMatching(/AOT.Foo\.xml .* in .*tarn-forge-save-1$/) }])
})

test('a file that another program has changed is not overwritten', async () => {
  const { save, textOf } = setUp({ 'Foo.xml': 'theirs\r\n' })
  await expect(save('Foo.xml', 'mine', textHash('opened'))).rejects.toThrow('Foo.xml has changed on disk')
  expect(textOf('Foo.xml')).toBe('theirs\r\n')
  // This hash fits although the file has `\r\n`, because `textHash` ignores the kind of line end.
  await save('Foo.xml', 'mine', textHash('theirs\n'))
  expect(textOf('Foo.xml')).toBe('mine')
  // Without a hash there is nothing to compare with, so the save replaces whatever text is there.
  await save('Foo.xml', 'mine again')
  expect(textOf('Foo.xml')).toBe('mine again')
})

test.each<[string, typeof linkSync]>([
  ['a file', () => {}],
  ['a file with hard links, which is written in place,', linkSync],
])('%s is not overwritten if another program writes it during the save', async (_what, prepare) => {
  const { root, save, textOf } = setUp({ 'Foo.xml': 'opened' })
  prepare(join(root, 'Foo.xml'), join(root, 'Other name.xml'))
  // The hash of `opened` still fits when the save begins. The other text arrives after that
  // comparison, so only the last one, just before the file is replaced, can notice it.
  onTestFinished(onReplacing((path) => writeFileSync(path, 'theirs')))
  await expect(save('Foo.xml', 'mine', textHash('opened'))).rejects.toThrow('Foo.xml has changed on disk')
  expect(textOf('Foo.xml')).toBe('theirs')
})

test('an element that was whole is read again only when it is, or when nothing writes it any more', async () => {
  const { request, root } = setUp({ 'Foo.xml': '<AxClass>\n<Na' })
  const path = join(root, 'Foo.xml')
  const read = (wasWhole: boolean) => request('files:read', path, textHash('old'), wasWhole)
  // With `wasWhole` false, even a text that breaks off inside a tag is returned.
  expect(await read(false)).toBe('<AxClass>\n<Na')
  await expect(read(true)).rejects.toMatchObject({ code: 'INCOMPLETE' })
  // Eleven seconds is just over `WRITE_TIMEOUT_MS`, so the incomplete text now counts as final.
  const secondsAgo = Date.now() / 1000 - 11
  utimesSync(path, secondsAgo, secondsAgo)
  expect(await read(true)).toBe('<AxClass>\n<Na')
  // The file is fresh again, but its text is whole, so its age doesn't matter.
  writeFileSync(path, '<AxClass>\n</AxClass>')
  expect(await read(true)).toBe('<AxClass>\n</AxClass>')
})

test('a save keeps the line ends of the file, which another program may have converted', async () => {
  const { save, textOf } = setUp({ 'Foo.xml': 'a\r\nb\r\n', 'mixed.xml': 'a\r\nb\nc\r\nd\ne' })
  await save('Foo.xml', 'a\nb!\n', textHash('a\nb\n'))
  expect(textOf('Foo.xml')).toBe('a\r\nb!\r\n')
  // `new` and `b!` take the places of `b` and `c` and get their line ends in order, `\n` and
  // `\r\n`. `e` had no line end, so it gets the last one of the file, `\n`.
  await save('mixed.xml', 'a\nnew\nb!\nd\ne\n')
  expect(textOf('mixed.xml')).toBe('a\r\nnew\nb!\r\nd\ne\n')
})

test('a save never brings a renamed or deleted file back, unless the page knows that it is gone', async () => {
  const { save, textOf } = setUp()
  await expect(save('Foo.xml', 'mine', textHash('opened'))).rejects.toMatchObject({ code: 'ENOENT' })
  // With `isDeleted` set, the hash doesn't stop the save, because there is no text on disk to
  // compare it with.
  await save('Foo.xml', 'mine', textHash('opened'), true)
  expect(textOf('Foo.xml')).toBe('mine')
})

test('a text that could not be opened again is not saved', async () => {
  const { save, textOf } = setUp({ 'Foo.xml': 'old' })
  await expect(save('Foo.xml', 'a\nb\0')).rejects.toThrow('line 2 has the character U+0000')
  expect(textOf('Foo.xml')).toBe('old')
})

test('Open File starts beside the active document, or else in the workspace folder', async () => {
  // The answer null ends each request before a file is read, as only the proposed folder matters
  // here.
  const chooseFile = vi.fn<DesktopShell['chooseFile']>(async () => null)
  const { root, request } = setUp({}, { chooseFile })
  await request('files:open-dialog', join(root, 'AOT', 'Foo.xml'))
  await request('files:open-dialog')
  const starts = chooseFile.mock.calls.map(([{ defaultPath }]) => defaultPath)
  expect(starts).toEqual([join(root, 'AOT'), join(root, 'workspace')])
})

test('a byte-order mark survives an open and a save; non-UTF-8 and huge files are not opened', async () => {
  const { root, request, save, textOf } = setUp(
    { 'Labels.txt': '\uFEFFa' },
    {
      // `root` gets its value when `setUp` returns. The function may name it already, because it
      // runs only once the dialog is requested.
      chooseFile: async () => join(root, 'Labels.txt'),
    },
  )
  expect(await request('files:open-dialog')).toEqual({ fsPath: join(root, 'Labels.txt'), content: 'a' })
  // The page was given `a` without the mark, so its hash is that of the bare text.
  await save('Labels.txt', 'b', textHash('a'))
  expect(textOf('Labels.txt')).toBe('\uFEFFb')

  const old = join(root, 'Old.xpo')
  // In UTF-8, the byte 0xE9 begins a sequence of three bytes, so it is invalid alone.
  writeFileSync(old, Buffer.from([0xe9]))
  await expect(request('files:read', old)).rejects.toThrow('Old.xpo is not UTF-8 text')
  // `truncateSync` can also lengthen a file, which gives it a huge size without a buffer of that
  // size.
  truncateSync(old, 1e9)
  await expect(request('files:read', old)).rejects.toThrow('Old.xpo is too large to open here')
})

test('text that the page already has is not sent again', async () => {
  const { root, request } = setUp({ 'Foo.xml': 'a\r\n' })
  const read = (known: string) => request('files:read', join(root, 'Foo.xml'), textHash(known))
  // The first hash matches the file apart from its line ends, so the answer is null. The second
  // differs, and the text comes back with its `\r\n`.
  expect([await read('a\n'), await read('b\n')]).toEqual([null, 'a\r\n'])
})

test('dialogs propose a path in the metadata root, and Escape is the last button', async () => {
  const chooseSavePath = vi.fn(async () => null)
  const showMessage = vi.fn(async () => 2)
  const { root, request, window } = setUp({}, { chooseSavePath, showMessage })
  // A bare name is placed in the metadata root, while an absolute path is proposed unchanged.
  for (const [name, defaultPath] of [
    ['untitled.xpp', join(root, 'AOT/untitled.xpp')],
    ['/elsewhere/Foo.xml', '/elsewhere/Foo.xml'],
  ]) {
    expect(await request('files:save-as-dialog', name)).toBeNull()
    expect(chooseSavePath).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath }), window)
  }
  const buttons = ['Save', "Don't Save", 'Cancel']
  expect(await request('files:confirm', { message: 'm', detail: 'd', buttons })).toBe(2)
  const expected = { message: 'm', detail: 'd', buttons, defaultButton: 0, cancelButton: 2 }
  expect(showMessage).toHaveBeenCalledWith(expect.objectContaining(expected), window)
  await expect(request('files:confirm', { message: 'm' })).rejects.toThrow('files:confirm needs')
})

test('Auto Save changes are broadcast, whether made in the menu or in the settings', async () => {
  const { request, autoSave, settings, pushes, window } = setUp()
  autoSave.toggle(window)
  expect(await request('files:auto-save')).toBe(true)
  settings.update((all) => {
    all.autoSave = false
  })
  // The order counts too: true comes from the menu, then false from the settings.
  await vi.waitFor(() =>
    expect(pushes).toEqual([
      ['files:auto-save-changed', true],
      ['files:auto-save-changed', false],
    ]),
  )
})
