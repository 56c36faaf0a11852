/*
 * Checks how a change of several files ends after a kill, which is staged without killing a
 * process. `interrupt` lets an operation run through, keeps a copy of its journal from the middle,
 * and returns a function that puts a chosen state of the files on disk.
 * `finishInterruptedOperations` then plays the next start. The recovery folder is shared by the
 * whole module, so each test sets one, directly or through `interrupt`, before its operation
 * starts.
 */
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { copyFolder } from '@tarn-forge/testing/copy-folder'
import { holdOpen } from '@tarn-forge/testing/hold-open'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import {
  type FileOperation,
  finishInterruptedOperations,
  runFileOperation,
  runSingleStep,
} from './file-operation'
import { recoveryFolder, setRecoveryFolder } from './recovery-folder'
import { replaceFile } from './replace-file'

// The spy keeps the real function, so files are still written; only the test of the full disk
// makes one call fail.
vi.mock('./replace-file', { spy: true })

const BEFORE = { 'AxClass/Foo.xml': 'Foo', 'A.rnrproj': 'a Foo', 'B.rnrproj': 'b Foo' }
const AFTER = { 'AxClass/Bar.xml': 'Bar', 'A.rnrproj': 'a Bar', 'B.rnrproj': 'b Bar' }

/**
 * Turns BEFORE into AFTER. The old texts must equal those in BEFORE exactly, or the removal fails
 * and the updates are skipped: in A, "a Foo" becomes "a Bar".
 */
const renameIn = (root: string): FileOperation => ({
  name: 'Renaming Foo to Bar',
  create: [{ path: join(root, 'AxClass/Bar.xml'), content: 'Bar' }],
  decisiveStep: { kind: 'remove', path: join(root, 'AxClass/Foo.xml'), oldText: 'Foo' },
  updates: ['A', 'B'].map((name) => ({
    path: join(root, `${name}.rnrproj`),
    oldText: `${name.toLowerCase()} Foo`,
    newText: `${name.toLowerCase()} Bar`,
  })),
})

function readFiles(root: string) {
  const names = readdirSync(root, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const paths = names.map(({ parentPath, name }) => join(parentPath, name))
  // The added 1 drops the separator after the root. Forward slashes make the keys comparable with
  // BEFORE on Windows too.
  return Object.fromEntries(
    paths.map((path) => [path.slice(root.length + 1).replaceAll('\\', '/'), readFileSync(path, 'utf8')]),
  )
}

/** Leaves the recovery folder as it is when the process is killed during the operation. */
async function interrupt(root: string, operation: FileOperation) {
  const [running, left] = [tempFolder(), tempFolder()]
  setRecoveryFolder(running)
  // The journal is retired when the operation ends, so it must be copied from the callbacks:
  // `recycle` runs as the decisive step, `onDecided` right after it.
  const copyJournal = () => copyFolder(running, left)
  await runFileOperation(operation, { recycle: async () => copyJournal(), onDecided: copyJournal })
  expect(readdirSync(running)).toEqual([])
  setRecoveryFolder(left)
  // The operation has really finished here, so its result is thrown away. The journal holds
  // absolute paths, so the files must come back under the same root.
  removePathSync(root)
  return (files: Record<string, string>) => copyFolder(tempFolder(files), root)
}

test.each([
  ['nothing', BEFORE],
  ['the new file', { ...BEFORE, 'AxClass/Bar.xml': 'Bar' }],
  ['half of the projects', { ...AFTER, 'B.rnrproj': 'b Foo' }],
  ['everything', AFTER],
])('a rename that was killed after it had written %s is completed', async (_what, files) => {
  const root = tempFolder(BEFORE)
  const renamed = { from: join(root, 'AxClass/Foo.xml'), to: join(root, 'AxClass/Bar.xml') }
  const restore = await interrupt(root, { ...renameIn(root), renamed })
  restore(files)
  const onRenamed = vi.fn()
  expect(await finishInterruptedOperations(onRenamed)).toEqual([
    'Renaming Foo to Bar was interrupted; it is complete now.',
  ])
  expect(onRenamed.mock.calls).toEqual([[renamed]])
  expect(readFiles(root)).toEqual(AFTER)
  // The first start retired the journal, so a rename isn't reported twice.
  expect(await finishInterruptedOperations()).toEqual([])
})

test('a finished operation is not repeated when another program keeps its journal from being removed', async () => {
  const root = tempFolder(BEFORE)
  setRecoveryFolder(tempFolder())
  const release = holdOpen(/operation-.*json$/)
  await runFileOperation(renameIn(root))
  expect(await finishInterruptedOperations()).toEqual([])
  release()
  await expect.poll(() => readdirSync(recoveryFolder())).toEqual([])
})

test('a file that has changed since the interruption is left alone and named', async () => {
  const root = tempFolder(BEFORE)
  const restore = await interrupt(root, renameIn(root))
  // "edited" is neither the old nor the new text of B, so writing it would lose someone's change.
  restore({ ...AFTER, 'B.rnrproj': 'edited' })
  expect(await finishInterruptedOperations()).toEqual([expect.stringContaining('except in B.rnrproj')])
  expect(readFiles(root)).toEqual({ ...AFTER, 'B.rnrproj': 'edited' })
})

test('the rest of a rename waits while the disk is full', async () => {
  const root = tempFolder(BEFORE)
  const restore = await interrupt(root, renameIn(root))
  restore({ ...AFTER, 'B.rnrproj': 'b Foo' })
  // Set only after `interrupt`, because writing the journal there also calls `replaceFile` and
  // would use up the single rejection.
  vi.mocked(replaceFile).mockRejectedValueOnce(Object.assign(new Error(), { code: 'ENOSPC' }))
  expect(await finishInterruptedOperations()).toEqual([expect.stringContaining('once the disk has space')])
  // The first start kept the journal, so this one can still write B.
  await finishInterruptedOperations()
  expect(readFiles(root)).toEqual(AFTER)
})

test('new files are removed again if the operation can no longer be completed', async () => {
  const root = tempFolder({ 'Menu.xml': 'old' })
  const restore = await interrupt(root, {
    name: 'Creating Car.xml',
    create: ['Car.xml', 'Bus.xml'].map((name) => ({ path: join(root, 'AxTable', name), content: name })),
    decisiveStep: { kind: 'update', path: join(root, 'Menu.xml'), oldText: 'old', newText: 'new' },
  })
  // Car.xml was created before the kill, Bus.xml was not. Menu.xml has neither text, so the
  // decisive step counts as not taken and can't be taken any more.
  restore({ 'AxTable/Car.xml': 'Car.xml', 'Menu.xml': 'edited' })
  expect(await finishInterruptedOperations()).toEqual([expect.stringContaining('it was undone')])
  expect(readFiles(root)).toEqual({ 'Menu.xml': 'edited' })
})

test('a deletion that had not reached the recycle bin changes nothing', async () => {
  const root = tempFolder(BEFORE)
  const { updates } = renameIn(root)
  const path = join(root, 'AxClass/Foo.xml')
  const restore = await interrupt(root, {
    name: 'Deleting Foo',
    decisiveStep: { kind: 'recycle', path },
    updates,
  })
  // Foo.xml still exists, so it was not recycled. Such a step is never repeated, and the updates
  // that should follow it must not run either.
  restore(BEFORE)
  expect(await finishInterruptedOperations()).toEqual(['Deleting Foo was interrupted; nothing was changed.'])
  expect(readFiles(root)).toEqual(BEFORE)
})

test.each([
  [false, 'nothing was changed'],
  [true, 'it is complete now'],
])(
  'a replacement that was killed is reported, and its temporary file removed (done: %s)',
  async (isDone, outcome) => {
    const root = tempFolder({ 'out.zip': 'old' })
    const path = join(root, 'out.zip')
    const left = tempFolder()
    setRecoveryFolder(tempFolder())
    await runSingleStep('Writing out.zip', { kind: 'replace', path }, async () => {
      writeFileSync(join(root, `.${randomUUID()}.tmp`), 'cut off')
      // Whether the step was taken is judged by the modification time: the journal holds the one
      // from before this write.
      if (isDone) writeFileSync(path, 'new')
      copyFolder(recoveryFolder(), left)
    })
    setRecoveryFolder(left)
    expect(await finishInterruptedOperations()).toEqual([`Writing out.zip was interrupted; ${outcome}.`])
    // The start doesn't wait for the removal of temporary files, hence the polling.
    await expect.poll(() => readdirSync(root)).toEqual(['out.zip'])
  },
)

test('an operation on a disk that is not connected waits for it', async () => {
  const root = tempFolder(BEFORE)
  const restore = await interrupt(root, renameIn(root))
  // `interrupt` has removed the root and with it the journal's base folder, so nothing is tried
  // and the journal stays for the next start.
  expect(await finishInterruptedOperations()).toEqual([expect.stringContaining('once')])
  restore(BEFORE)
  await finishInterruptedOperations()
  expect(readFiles(root)).toEqual(AFTER)
})

test('a project that can not be written, or has changed, is skipped and returned', async () => {
  const root = tempFolder(BEFORE)
  setRecoveryFolder(tempFolder())
  removePathSync(join(root, 'A.rnrproj'))
  // The mode applies only to a file that is newly created, so the old one had to be removed first.
  writeFileSync(join(root, 'A.rnrproj'), 'a Foo', { mode: 0o444 })
  const operation = renameIn(root)
  writeFileSync(join(root, 'B.rnrproj'), 'edited')
  expect(await runFileOperation(operation)).toMatchObject([
    { path: join(root, 'A.rnrproj') },
    { path: join(root, 'B.rnrproj'), error: new Error('B.rnrproj has changed') },
  ])
  expect(readFiles(root)).toEqual({ ...AFTER, 'A.rnrproj': 'a Foo', 'B.rnrproj': 'edited' })
})
