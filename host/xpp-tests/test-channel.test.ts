/*
 * Checks which runner detectTestChannel reports, using temporary folders of empty files, so that
 * only names and places count.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { detectTestChannel } from './test-channel'

test('picks the runner with the highest version', async () => {
  // Versions compare as numbers, since 9.1 would beat 17.0 as text. The .config file has the
  // highest number but isn't a program.
  const names = [
    'SysTestConsole.exe',
    'SysTestConsole.9.1.exe',
    'systestconsole.17.0.EXE',
    'SysTestConsole.18.exe.config',
  ]
  const root = tempFolder(Object.fromEntries(names.map((name) => [`bin/${name}`, ''])))
  expect(await detectTestChannel(root, root)).toMatchObject({
    exePath: join(root, 'bin', 'systestconsole.17.0.EXE'),
    version: '17.0',
    valueTupleAssemblyPresent: false,
  })
})

test('reports vstest.console when there is no runner', async () => {
  const vstest =
    'Microsoft Visual Studio/2022/Pro/Common7/IDE/CommonExtensions/Microsoft/TestWindow/vstest.console.exe'
  const folder = tempFolder({ [vstest]: '' })
  // The third argument replaces the environment, which keeps installed programs out of the result.
  expect(await detectTestChannel(folder, 'C:/Sources', { ProgramFiles: folder })).toMatchObject({
    kind: 'none',
    reason: expect.stringContaining(`not found under ${join(folder, 'bin')} —`),
    vstestConsolePath: join(folder, vstest),
  })
})
