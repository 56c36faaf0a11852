/*
 * Spells key presses as chords and checks which ones `isBrowserCommand` claims. Each test filters
 * out the chords with the wrong answer and expects none, so a failure names them. Passing `true`
 * for `keepsEscape` avoids the query on `document`.
 */
import { expect, test } from 'vitest'
import { isBrowserCommand } from './browser-keys'

function press(chord: string): boolean {
  const parts = chord.split('+')
  const held = (name: string) => parts.slice(0, -1).includes(name)
  // The last part is the key, and a letter becomes lower case unless Shift is held: "Ctrl+P" gives
  // "p", "Ctrl+Shift+C" gives "C".
  const key = { Space: ' ' }[parts.at(-1)!] ?? parts.at(-1)!
  return isBrowserCommand(
    {
      key: held('Shift') ? key : key.replace(/^[A-Z]$/, (letter) => letter.toLowerCase()),
      ctrlKey: held('Ctrl') || held('AltGr'),
      shiftKey: held('Shift'),
      altKey: held('Alt') || held('AltGr'),
      metaKey: held('Win'),
      // AltGr also sets Ctrl and Alt above, so only this tells "AltGr+@" from a command such as
      // "Ctrl+Alt+I".
      getModifierState: (name) => name === 'AltGraph' && held('AltGr'),
    },
    true,
  )
}

test.each([
  'Ctrl+Shift+Delete Ctrl+Shift+C Ctrl+Shift+A Ctrl+Shift+X Ctrl+Shift+J Ctrl+Shift+O Ctrl+Shift+N Ctrl+Shift+T',
  'Ctrl+P Ctrl+T Ctrl+N Ctrl+W Ctrl+U Ctrl+1 Ctrl+Tab Ctrl+PageDown Ctrl+F4 Ctrl+= Ctrl+Alt+I',
  'Alt+F Alt+E Alt+D Alt+Enter Alt+Home Alt+ArrowLeft Alt+Shift+I Alt+Shift+T Win+Q',
  'F1 F3 F5 F7 F11 F12 Shift+Escape Ctrl+Escape BrowserBack BrowserHome LaunchMail Print',
])('the browser never sees %s', (chords) =>
  expect(chords.split(' ').filter((chord) => !press(chord))).toEqual([]),
)

test.each([
  'A Shift+A é € لا Enter Tab Shift+Tab Backspace Delete Shift+Delete Shift+Insert PageDown ContextMenu Shift+F10 Dead',
  'Ctrl+A Ctrl+C Ctrl+V Ctrl+X Ctrl+Y Ctrl+Z Ctrl+Shift+Z Ctrl+Shift+V Ctrl+ArrowLeft Ctrl+Shift+ArrowLeft Ctrl+Delete',
  'AltGr+@ AltGr+Shift+€ Alt+F4 Alt+Space Alt+ArrowDown Control Ctrl+Shift Escape',
])('text fields and the window manager keep %s', (chords) =>
  expect(chords.split(' ').filter(press)).toEqual([]),
)
