/*
 * Groups the shortcuts of the menus and of the page by their keys, and fails if the same keys
 * stand for two differently named commands, F5 excepted.
 */
import { expect, test } from 'vitest'
import { menuRows } from './menu-rows'
import { pageKeys, unlistedKeys } from './shortcut-table'

test('no shortcut runs two commands', () => {
  const inMenus = menuRows.flatMap((row) =>
    [row.accelerator, row.alternateAccelerator, row.keyHint].flatMap((keys) =>
      keys ? { keys, command: row.label } : [],
    ),
  )
  const inPage = Object.entries({ ...pageKeys, ...unlistedKeys }).map(([command, keys]) => ({
    keys,
    command,
  }))
  const commands = new Map<string, Set<string>>()
  const add = (keys: string, command: string) =>
    commands.set(keys, (commands.get(keys) ?? new Set()).add(command))
  for (const { keys, command } of [...inMenus, ...inPage]) {
    add(keys, command)
    const [first, second] = keys.split(' ')
    // Chords share one name for their first key, so "Ctrl+K Ctrl+S" and "Ctrl+K Z" don't clash
    // over Ctrl+K, but a command on Ctrl+K alone would be reported.
    if (second) add(first!, 'begins a chord')
  }
  const shared = [...commands].filter(([, sharing]) => sharing.size > 1)
  // F5 continues while a debug session is paused.
  expect(shared).toEqual([['F5', new Set(['Start Build', 'continueDebugging'])]])
})
