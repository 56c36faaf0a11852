import { type KeyPress, runsOnMac } from '@tarn-forge/common/chord'

/** The elements that need Escape's default action, which closes or clears them. `:is` allows for older browsers. */
const USES_ESCAPE = ':is(dialog[open], :popover-open, select:open, input[type="search"]:focus)'

const MODIFIERS = ['Control', 'Shift', 'Alt', 'AltGraph', 'Meta']
/** With these keys, Ctrl moves, selects or deletes by words, or copies and pastes. */
const CTRL_EDITING = /^(Arrow(Left|Right|Up|Down)|Home|End|Backspace|Delete|Insert|Enter)$/
/** Named keys with which a browser navigates, searches, prints or opens something. */
const BROWSER_KEY = /^(F\d+|(Browser|Launch|Zoom).*|Close|Favorites|Find|Help|New|Open|Print|Save)$/

type Press = KeyPress & Partial<Pick<KeyboardEvent, 'getModifierState'>>

/**
 * Whether the default action of a key that nobody has handled must be prevented. With Ctrl, Alt or the Windows key that
 * is every key that a text field or the window manager doesn't need, because browsers keep adding shortcuts.
 */
export function isBrowserCommand(event: Press, keepsEscape = usesEscape()): boolean {
  const { key, ctrlKey, shiftKey, altKey, metaKey } = event
  if (MODIFIERS.includes(key)) return false
  if (key === 'Escape') return shiftKey || ctrlKey || altKey || !keepsEscape
  // AltGr and the Option key type characters.
  if (key.length === 1 && (event.getModifierState?.('AltGraph') || (altKey && runsOnMac))) return false
  if (altKey && !ctrlKey && !metaKey) return !['F4', ' ', 'ArrowUp', 'ArrowDown'].includes(key)
  if (altKey) return true
  if (ctrlKey || metaKey) {
    if (shiftKey) return !/^([vz]|Arrow(Left|Right|Up|Down)|Home|End)$/i.test(key)
    return !/^[acvxyz]$/i.test(key) && !CTRL_EDITING.test(key) && !(runsOnMac && /^[qhm]$/.test(key))
  }
  // Shift+F10 opens the context menu.
  return BROWSER_KEY.test(key) && !(shiftKey && key === 'F10')
}

const usesEscape = () => document.querySelector(USES_ESCAPE) !== null
