/*
 * Runs the recycling code on real temporary folders. The first test uses the Linux trash,
 * redirected into the temporary folder. The second takes the Windows path on other systems by
 * passing the platform and putting a shell script named `powershell` first in PATH.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { moveToRecycleBin } from './recycle-bin'

test.runIf(process.platform === 'linux')(
  'items with the same name get unique names in the trash, and their origin is recorded',
  async () => {
    const folder = tempFolder({
      'a/Größe 1.xml': 'one',
      'b/Größe 1.xml': 'two',
      'c/Größe 1.xml/inner.txt': '',
    })
    vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
    // One after the other, so that the numbers are predictable: a keeps the plain name, b gets 2
    // and c gets 3.
    for (const parent of ['a', 'b', 'c']) await moveToRecycleBin(join(folder, parent, 'Größe 1.xml'))
    // The item has already gone, so this fails before a name is reserved and leaves no fourth
    // entry.
    await expect(moveToRecycleBin(join(folder, 'a', 'Größe 1.xml'))).rejects.toThrow('ENOENT')
    vi.unstubAllEnvs()

    const trash = join(folder, 'data', 'Trash')
    expect(existsSync(join(folder, 'a', 'Größe 1.xml'))).toBe(false)
    expect(readdirSync(join(trash, 'files')).sort()).toEqual([
      'Größe 1.2.xml',
      'Größe 1.3.xml',
      'Größe 1.xml',
    ])
    expect(readFileSync(join(trash, 'files', 'Größe 1.2.xml'), 'utf8')).toBe('two')
    // The path is encoded segment by segment: the slashes stay, ö becomes %C3%B6 and the space
    // %20.
    expect(readFileSync(join(trash, 'info', 'Größe 1.2.xml.trashinfo'), 'utf8')).toContain(
      `Path=${folder}/b/Gr%C3%B6%C3%9Fe%201.xml\n`,
    )
  },
)

/** A stand-in for Windows PowerShell that reads the paths and reports errors in the same way. */
const POWERSHELL = `#!/bin/sh
case "$XPP_RECYCLE_REAL_PATH" in
  */share/*) printf 'this drive has none' >&2; exit 1;;
esac
case "$XPP_RECYCLE_PATH" in
  *.asks) sleep 100;;
  *.locked) printf 'Größe is in use' >&2; exit 1;;
  *) rm -r "$XPP_RECYCLE_PATH";;
esac`

test.skipIf(process.platform === 'win32')('on Windows, PowerShell recycles and reports errors', async () => {
  const folder = tempFolder({
    powershell: POWERSHELL,
    'a & b/x': '',
    'x.locked': '',
    'x.asks': '',
    'share/x': '',
  })
  chmodSync(join(folder, 'powershell'), 0o755)
  symlinkSync(join(folder, 'share'), join(folder, 'link'))
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  // Restores PATH even if an expectation below fails.
  onTestFinished(() => void vi.unstubAllEnvs())
  const remove = (name: string) => moveToRecycleBin(join(folder, name), 'win32')

  await remove('a & b')
  // The anchors require the script's error text to be the whole message.
  await expect(remove('x.locked')).rejects.toThrow(/^Größe is in use$/)
  // The script sleeps for 100 seconds on this name, so the limit of 500 ms ends it.
  await expect(moveToRecycleBin(join(folder, 'x.asks'), 'win32', 500)).rejects.toThrow(
    'x.asks, or something in it, seems to be open in another program',
  )
  // The link itself is refused before PowerShell starts. An item inside the linked folder is no
  // link, but its real path lies in `share`, which the script rejects.
  await expect(remove('link')).rejects.toThrow('it takes no links')
  await expect(remove('link/x')).rejects.toThrow('this drive has none')
  // Just `a & b` is gone; whatever was refused must still be in place.
  expect(readdirSync(folder).sort()).toEqual(['link', 'powershell', 'share', 'x.asks', 'x.locked'])
})
