import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findPac } from './find-pac'

const installed = (version: string) => `Microsoft.PowerApps.CLI.${version}/tools/pac.exe`

test.each([
  [['pac.cmd', installed('2.9.3'), installed('2.12.2')], installed('2.12.2')],
  [['pac.cmd', 'pac.exe', installed('2.9.3')], 'pac.exe'],
  [['pac.cmd'], undefined],
])('on Windows, %j gives %s', (files, expected) => {
  const folder = tempFolder(Object.fromEntries(files.map((file) => [file, ''])))
  for (const file of files) chmodSync(join(folder, file), 0o755)
  const env = { PATH: folder, PATHEXT: '.EXE;.CMD' }
  expect(findPac(env, 'win32')).toBe(expected && join(folder, expected))
})
