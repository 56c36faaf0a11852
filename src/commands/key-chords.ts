import { matchesChord } from '@tarn-forge/common/chord'
import { listen } from '../dom/listen'

/**
 * The shortcuts of two keys. Each begins with Ctrl+K. The code editor has such shortcuts too: it gets the first
 * key when no shortcut of the page goes on with the second one.
 */
export interface KeyChords {
  /** `keys` such as "Ctrl+K Ctrl+S"; the second key must follow within this time. */
  on(keys: string, run: () => void, withinMs?: number): void
}

interface Chord {
  secondKey: string
  withinMs: number
  run: () => void
}

const FIRST_KEY = 'Ctrl+K'
const USUAL_PAUSE_MS = 800

export function createKeyChords(): KeyChords {
  const chords: Chord[] = []
  /** Ctrl+K, until the next key. */
  let first: KeyboardEvent | undefined
  /** Ctrl+K while a key is under way that goes on with nothing of ours. */
  let unused: KeyboardEvent | undefined
  let isGivenBack = false
  /** The key pressed last belongs to a shortcut, and so does all that comes from holding it down. */
  let isOurs = false

  listen(
    window,
    'keydown',
    (event) => {
      if (isGivenBack) return
      unused = undefined
      // The first key's Ctrl may be pressed anew for the second one.
      if (event.key === 'Control' || event.key === 'Meta') return
      let chord: Chord | undefined
      if (!event.repeat) {
        const pause = first ? event.timeStamp - first.timeStamp : Number.POSITIVE_INFINITY
        chord = chords.find(({ secondKey, withinMs }) => pause <= withinMs && matchesChord(event, secondKey))
        isOurs = chord !== undefined || matchesChord(event, FIRST_KEY)
        unused = isOurs || pause > USUAL_PAUSE_MS ? undefined : first
        first = isOurs && !chord ? event : undefined
      }
      if (!isOurs) return
      event.preventDefault()
      event.stopPropagation()
      chord?.run()
    },
    true,
  )

  // Below the window, where only those keys arrive that no other shortcut of the page has taken.
  listen(
    document,
    'keydown',
    ({ target, ctrlKey, metaKey }) => {
      const press = unused
      unused = undefined
      // A key without Ctrl is text that the user types on.
      if (!press || !(ctrlKey || metaKey)) return
      isGivenBack = true
      target?.dispatchEvent(new KeyboardEvent('keydown', press))
      isGivenBack = false
    },
    true,
  )

  return {
    on(keys, run, withinMs = USUAL_PAUSE_MS) {
      const [firstKey, secondKey] = keys.split(' ')
      if (firstKey !== FIRST_KEY || !secondKey) throw new Error(`"${keys}" is no shortcut of two keys`)
      chords.push({ secondKey, withinMs, run })
    },
  }
}
