/*
 * Runs simulated key presses of several keyboard layouts against chords. A press matches by the
 * character typed or, if that character has no meaning of its own, by the physical key's place on
 * a US keyboard.
 */
import { expect, test } from 'vitest'
import { type KeyPress, matchesChord } from './chord'

const press = (held: string, key: string, code = ''): KeyPress => ({
  key,
  code,
  ctrlKey: held.includes('ctrl'),
  shiftKey: held.includes('shift'),
  altKey: held.includes('alt'),
  metaKey: held.includes('meta'),
})

// "-" typed by Digit6 matches both "Ctrl+-", by its character, and "Ctrl+6", by its key, because a
// symbol doesn't count when a digit is wanted. In contrast, "a" typed by KeyQ is a letter, so the
// key's position is ignored.
test.each([
  ['Ctrl+S', press('ctrl', 's', 'KeyS'), true],
  ['Ctrl+S', press('ctrl shift', 'S', 'KeyS'), false],
  ['Ctrl+S', press('', 's', 'KeyS'), false],
  ['Ctrl+S', press('ctrl meta', 's', 'KeyS'), false],
  ['Ctrl+Shift+S', press('ctrl shift', 'S', 'KeyS'), true],
  ['F5', press('', 'F5', 'F5'), true],
  ['Shift+F11', press('shift', 'F11', 'F11'), true],
  ['Ctrl+,', press('ctrl', ',', 'Comma'), true],
  ['Ctrl++', press('ctrl shift', '+', 'Equal'), true],
  // German: "/" is Shift+7, and the key beside the right Shift gives "-".
  ['Ctrl+/', press('ctrl shift', '/', 'Digit7'), true],
  ['Ctrl+/', press('ctrl', '-', 'Slash'), false],
  // "^" is on the key of "`". "#" comments a line, so the key beside the left Shift is the backslash.
  ['Ctrl+`', press('ctrl', 'Dead', 'Backquote'), true],
  ['Ctrl+\\', press('ctrl', '#', 'Backslash'), false],
  ['Ctrl+\\', press('ctrl', '<', 'IntlBackslash'), true],
  // Russian and French keyboards.
  ['Ctrl+S', press('ctrl', 'ы', 'KeyS'), true],
  ['Ctrl+0', press('ctrl', 'à', 'Digit0'), true],
  ['Ctrl+1', press('ctrl', '&', 'Digit1'), true],
  ['Ctrl+1', press('ctrl shift', '1', 'Digit1'), true],
  ['Ctrl+6', press('ctrl', '-', 'Digit6'), true],
  ['Ctrl+-', press('ctrl', '-', 'Digit6'), true],
  ['Ctrl+Q', press('ctrl', 'a', 'KeyQ'), false],
  ['Esc', press('', 'Escape', 'Escape'), true],
])('%s against %o is %s', (chord, keyPress, expected) => {
  // The platform is passed explicitly, since the default depends on the machine that runs the
  // test.
  expect(matchesChord(keyPress, chord, false)).toBe(expected)
})

test('Ctrl is the Command key on macOS', () => {
  expect(matchesChord(press('meta', 'o', 'KeyO'), 'Ctrl+O', true)).toBe(true)
  expect(matchesChord(press('ctrl', 'o', 'KeyO'), 'Ctrl+O', true)).toBe(false)
})
