/*
 * Checks which profiles detectProfiles returns, in what order and with what command line, using a
 * lookup table in place of a PATH search.
 */
import { expect, test } from 'vitest'
import { detectProfiles } from './profiles'

test.each<[NodeJS.Platform, Record<string, string>, string[][]]>([
  ['linux', {}, []],
  [
    'linux',
    { kimi: '/bin/kimi', pwsh: '/bin/pwsh' },
    [
      ['pwsh', '/bin/pwsh'],
      ['kimi-cli', '/bin/kimi'],
    ],
  ],
  [
    'win32',
    { cmd: 'C:\\cmd.EXE', powershell: 'C:\\ps.EXE' },
    [
      ['powershell', 'C:\\ps.EXE'],
      ['cmd', 'C:\\cmd.EXE'],
    ],
  ],
  [
    'win32',
    { kimi: 'C:\\kimi.CMD', pwsh: 'C:\\pwsh.cmd' },
    [
      ['pwsh', 'cmd.exe', '/c', 'call', 'C:\\pwsh.cmd'],
      ['cmd', 'cmd.exe'],
      ['kimi-cli', 'cmd.exe', '/c', 'call', 'C:\\kimi.CMD'],
    ],
  ],
])('on %s, finding %j gives the profiles %j', (platform, found, expected) => {
  // A command that the table lacks gives undefined, like a program that isn't installed. On win32
  // "cmd" then still appears, through its fallback "cmd.exe".
  const profiles = detectProfiles((command) => found[command], platform)
  expect(profiles.map(({ id, program, args }) => [id, program, ...args])).toEqual(expected)
})
