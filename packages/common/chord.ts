/** The fields of a key event that a chord is compared with. */
export interface KeyPress {
  readonly key: string
  readonly code?: string
  readonly ctrlKey: boolean
  readonly shiftKey: boolean
  readonly altKey: boolean
  readonly metaKey: boolean
}

interface Chord {
  key: string
  ctrl: boolean
  shift: boolean
  alt: boolean
}

const MODIFIERS = /^(?:(?:Ctrl|Shift|Alt)\+)*/
const NAMED_KEYS: Record<string, string> = {
  del: 'delete',
  down: 'arrowdown',
  esc: 'escape',
  left: 'arrowleft',
  right: 'arrowright',
  space: ' ',
  up: 'arrowup',
}

/**
 * The symbols of all shortcuts. On Windows, a German "#" has the virtual key code of "/", so the code editor comments
 * lines with it.
 */
const SHORTCUT_SYMBOLS = ',/\\`=+-#'
/** Keyboards with a further key beside the left Shift have "#" or "*" in the place of the backslash. */
const CHARACTERS_BY_CODE: Record<string, string> = {
  Backquote: '`',
  Backslash: '\\',
  IntlBackslash: '\\',
  Comma: ',',
  Slash: '/',
}

export const runsOnMac = /^Mac/.test(
  (globalThis as { navigator?: { platform?: string } }).navigator?.platform ?? '',
)
const parsed = new Map<string, Chord>()

/** Whether the key press is this chord, for example "Ctrl+Shift+S". Ctrl is the Command key on macOS. */
export function matchesChord(press: KeyPress, chord: string, onMac = runsOnMac): boolean {
  const wanted = parseChord(chord)
  if (press.altKey !== wanted.alt) return false
  const [command, other] = onMac ? [press.metaKey, press.ctrlKey] : [press.ctrlKey, press.metaKey]
  if (command !== wanted.ctrl || other) return false

  const key = press.key.toLowerCase()
  // Some keyboards need Shift for a symbol or digit that others have on a key of its own, such as "/" or "1".
  const isShiftedSomewhere = /^[!-~]$/.test(wanted.key) && !/[a-z]/.test(wanted.key)
  if (key === wanted.key) return press.shiftKey === wanted.shift || (isShiftedSomewhere && press.shiftKey)
  if (press.shiftKey !== wanted.shift) return false
  return !hasMeaning(key, wanted.key) && characterOn(press.code ?? '') === wanted.key
}

/**
 * Whether the typed character counts, and not the physical key: it is a letter, a digit, a named key or a symbol of
 * some shortcut. No shortcut is a digit alone, so a symbol typed by a digit's key never counts for that digit.
 */
function hasMeaning(key: string, wanted: string): boolean {
  if (key.length !== 1) return key !== 'dead'
  return /[a-z0-9 ]/.test(key) || (SHORTCUT_SYMBOLS.includes(key) && !/[0-9]/.test(wanted))
}

/** The character that a physical key types on a US keyboard. */
const characterOn = (code: string) =>
  /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? CHARACTERS_BY_CODE[code]

function parseChord(text: string): Chord {
  let chord = parsed.get(text)
  if (!chord) {
    const modifiers = MODIFIERS.exec(text)![0]
    const key = text.slice(modifiers.length).toLowerCase()
    chord = {
      key: NAMED_KEYS[key] ?? key,
      ctrl: modifiers.includes('Ctrl'),
      shift: modifiers.includes('Shift'),
      alt: modifiers.includes('Alt'),
    }
    parsed.set(text, chord)
  }
  return chord
}
