/*
 * Builds temporary folders of empty executables and checks which path the PATH lookup picks, then
 * how a batch file's command line is quoted. The Windows cases run on every system, because the
 * platform is passed in rather than read.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { findProgram } from './find-program'
import { windowsCommand } from './windows-command'

function executables(...names: string[]): string {
  const folder = tempFolder(Object.fromEntries(names.map((name) => [name, ''])))
  for (const name of names) chmodSync(join(folder, name), 0o755)
  return folder
}

test.skipIf(process.platform === 'win32')('folders and files that are not executable are skipped', () => {
  const tools = executables('git')
  // In order: an empty entry, a "git" without the executable bit, a folder named "git", and the
  // real tool.
  const PATH = ['', tempFolder({ git: '' }), tempFolder({ 'git/x': '' }), tools].join(':')
  expect(findProgram('git', { PATH })).toBe(join(tools, 'git'))
  expect(findProgram('pac', { PATH })).toBeUndefined()
})

// Folders outrank extensions: "first/pac.CMD" beats "second/pac.EXE". The extension ".0" isn't in
// PATHEXT, so ".EXE" is still appended.
test.each([
  ['pac', 'first/pac.CMD'],
  ['pac.EXE', 'second/pac.EXE'],
  ['tool.17.0', 'second/tool.17.0.EXE'],
])('on Windows, %s resolves to %s', (name, expected) => {
  const root = executables('first/pac', 'first/pac.CMD', 'second/pac.EXE', 'second/tool.17.0.EXE')
  const Path = `"${join(root, 'first')}";;${join(root, 'second')}`
  expect(findProgram(name, { Path }, 'win32')).toBe(join(root, expected))
})

test('a batch file gets quoted arguments, and none that cmd.exe would interpret', () => {
  const PATH = executables('shim.CMD')
  // The trailing backslash is doubled, the empty argument stays as a quoted pair, and `/s` makes
  // cmd.exe strip the outermost quotes.
  expect(windowsCommand('shim', ['a & b', 'C:\\out\\', ''], { PATH })).toEqual({
    file: expect.stringMatching(/cmd\.exe$/),
    args: ['/d', '/v:off', '/s', '/c', `""${join(PATH, 'shim.CMD')}" "a & b" "C:\\out\\\\" """`],
    verbatim: true,
  })
  for (const unsafe of ['" & calc', '%SECRET%', 'a\nb']) {
    expect(() => windowsCommand('shim', [unsafe], { PATH })).toThrow('cannot be passed to a batch file')
  }
})
