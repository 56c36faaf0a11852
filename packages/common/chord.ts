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
  // Some keyboards need Shift for a symbol that others have on a key of its own, such as "/".
  const isSymbol = /^[!-~]$/.test(wanted.key) && !/[a-z0-9]/.test(wanted.key)
  if (press.shiftKey !== wanted.shift && !(isSymbol && press.shiftKey)) return false
  if (key === wanted.key) return true
  // Cyrillic, Greek and other keyboards, and Alt on macOS, produce other characters; match the physical key then.
  const givesOtherLetter = key.length !== 1 ? key === 'dead' : key > '~'
  return givesOtherLetter && /^(?:key|digit)(.)$/i.exec(press.code ?? '')?.[1]?.toLowerCase() === wanted.key
}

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
