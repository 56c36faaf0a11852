import { readdirSync, readFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { copyFolder } from '@tarn-forge/testing/copy-folder'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { setRecoveryFolder } from './recovery-folder'
import { findInterruptedWrites, writeInPlace } from './write-in-place'

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>()
  return { ...fs, writeSync: vi.fn(fs.writeSync) }
})

function setUp() {
  const recoveryFolder = tempFolder()
  setRecoveryFolder(recoveryFolder)
  const target = join(tempFolder({ 'Foo.xml': 'old text' }), 'Foo.xml')
  return { recoveryFolder, target, save: () => writeInPlace(target, Buffer.from('new')) }
}

function diskFull(): never {
  throw new Error('ENOSPC')
}

test('both versions are on disk before the file is touched, and are removed afterwards', async () => {
  const { recoveryFolder, target, save } = setUp()
  const leftByKill = tempFolder({ 'tarn-forge-save-incomplete/old.xml': 'ol' })
  vi.mocked(writeSync).mockImplementationOnce(() => {
    copyFolder(recoveryFolder, leftByKill)
    return 0
  })
  save()
  expect(readFileSync(target, 'utf8')).toBe('new')
  expect(readdirSync(recoveryFolder)).toEqual([])

  const interrupted = await findInterruptedWrites(leftByKill)
  expect(interrupted).toMatchObject([{ target }])
  const copies = ['old.xml', 'new.xml'].map((name) =>
    readFileSync(join(interrupted[0]!.backupFolder, name), 'utf8'),
  )
  expect(copies).toEqual(['old text', 'new'])
  expect(readdirSync(leftByKill)).toHaveLength(1)
})

test('a write that fails halfway restores the old content', () => {
  const { recoveryFolder, target, save } = setUp()
  vi.mocked(writeSync).mockImplementationOnce((file) => {
    writeSync(file, 'ne', 0)
    return diskFull()
  })
  expect(save).toThrow('ENOSPC')
  expect(readFileSync(target, 'utf8')).toBe('old text')
  expect(readdirSync(recoveryFolder)).toEqual([])
})

test('if restoring fails too, the backup is kept and the error names it', async () => {
  const { recoveryFolder, target, save } = setUp()
  vi.mocked(writeSync).mockImplementationOnce(diskFull).mockImplementationOnce(diskFull)
  expect(save).toThrow(`Foo.xml may be damaged; its old and new text are in ${recoveryFolder}`)
  expect(await findInterruptedWrites(recoveryFolder)).toMatchObject([{ target }])
})
