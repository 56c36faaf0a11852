import { matchesChord } from '@tarn-forge/common/chord'
import { listen } from '../dom/listen'

/**
 * Two-key shortcuts that begin with Ctrl+K. The code editor has its own Ctrl+K chords, so the intercepted Ctrl+K
 * is replayed to it when the second key completes one of those.
 */
export interface KeyChords {
  /** Registers a chord such as "Ctrl+K Ctrl+S". The second key must follow within `timeoutMs`. */
  on(keys: string, run: () => void, timeoutMs?: number): void
}

interface Chord {
  secondKey: string
  timeoutMs: number
  run: () => void
}

const FIRST_KEY = 'Ctrl+K'
const DEFAULT_TIMEOUT_MS = 800
/** The code editor's own limit. */
const EDITOR_TIMEOUT_MS = 5000

/** `endsEditorChord` returns whether the code editor has a chord that Ctrl+K and this key make. */
export function createKeyChords(endsEditorChord: (secondKey: KeyboardEvent) => boolean): KeyChords {
  const chords: Chord[] = []
  /** The Ctrl+K event that is waiting for a second key. */
  let pending: KeyboardEvent | undefined
  /** The Ctrl+K event to replay, set while the second key of an editor's chord is being dispatched. */
  let toReplay: KeyboardEvent | undefined
  let isReplaying = false
  /** Whether the last key press belongs to a chord. Its auto-repeat events are then swallowed too. */
  let isChordKey = false

  listen(
    window,
    'keydown',
    (event) => {
      if (isReplaying) return
      toReplay = undefined
      // Releasing Ctrl and pressing it again between the two keys doesn't cancel the chord.
      if (event.key === 'Control' || event.key === 'Meta') return
      let chord: Chord | undefined
      if (!event.repeat) {
        const elapsed = pending ? event.timeStamp - pending.timeStamp : Number.POSITIVE_INFINITY
        chord = chords.find(
          ({ secondKey, timeoutMs }) => elapsed <= timeoutMs && matchesChord(event, secondKey),
        )
        isChordKey = chord !== undefined || matchesChord(event, FIRST_KEY)
        // The editor doesn't know of a first key that was pressed elsewhere, such as in a search field.
        const isForEditor =
          !isChordKey &&
          elapsed <= EDITOR_TIMEOUT_MS &&
          pending?.target === event.target &&
          endsEditorChord(event)
        toReplay = isForEditor ? pending : undefined
        pending = isChordKey && !chord ? event : undefined
      }
      if (!isChordKey) return
      event.preventDefault()
      event.stopPropagation()
      chord?.run()
    },
    true,
  )

  // As in the editor, keys pressed after the user comes back from another window begin anew.
  listen(window, 'blur', () => (pending = undefined))

  // Listening on the document skips the keys that the page's other shortcuts consume on the window.
  listen(
    document,
    'keydown',
    ({ target }) => {
      const firstKeyEvent = toReplay
      toReplay = undefined
      if (!firstKeyEvent) return
      isReplaying = true
      target?.dispatchEvent(new KeyboardEvent('keydown', firstKeyEvent))
      isReplaying = false
    },
    true,
  )

  return {
    on(keys, run, timeoutMs = DEFAULT_TIMEOUT_MS) {
      const [firstKey, secondKey] = keys.split(' ')
      if (firstKey !== FIRST_KEY || !secondKey)
        throw new Error(`"${keys}" is not a two-key chord that begins with ${FIRST_KEY}`)
      chords.push({ secondKey, timeoutMs, run })
    },
  }
}
