/*
 * Checks which pac is chosen on Windows, using empty files in temporary folders. PATH order
 * decides first, then the newest installed version beside a `pac.cmd`. Version 2.12.2 must beat
 * 2.9.3, which plain text order would reverse.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findPac } from './find-pac'

const installed = (version: string) => `msi/Microsoft.PowerApps.CLI.${version}/tools/pac.exe`

test.each([
  ['msi;dotnet', ['msi/pac.cmd', installed('2.9.3'), installed('2.12.2')], installed('2.12.2')],
  ['msi;dotnet', ['msi/pac.cmd', installed('2.9.3'), 'dotnet/pac.exe'], installed('2.9.3')],
  ['dotnet;msi', ['msi/pac.cmd', installed('2.9.3'), 'dotnet/pac.exe'], 'dotnet/pac.exe'],
  ['msi;dotnet', ['msi/pac.cmd', 'dotnet/pac.exe'], 'dotnet/pac.exe'],
  ['msi', ['msi/pac.cmd'], undefined],
])('on Windows, a PATH of %s with %j gives %s', (path, files, expected) => {
  const folder = tempFolder(Object.fromEntries(files.map((file) => [file, ''])))
  // Lets the files count as executable when the test itself runs on a POSIX system.
  for (const file of files) chmodSync(join(folder, file), 0o755)
  const folders = path.split(';').map((name) => join(folder, name))
  const env = { PATH: folders.join(';'), PATHEXT: '.EXE;.CMD' }
  expect(findPac(env, 'win32')).toBe(expected && join(folder, expected))
})
