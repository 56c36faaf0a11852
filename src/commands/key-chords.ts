import { matchesChord } from '@tarn-forge/common/chord'
import { listen } from '../dom/listen'

/** The shortcuts of two keys. Each begins with Ctrl+K, which the code editor therefore never sees. */
export interface KeyChords {
  /** `keys` such as "Ctrl+K Ctrl+S"; the second key must follow within this time. */
  on(keys: string, run: () => void, withinMs?: number): void
}

const FIRST_KEY = 'Ctrl+K'
const USUAL_PAUSE_MS = 800

export function createKeyChords(): KeyChords {
  const chords: { secondKey: string; withinMs: number; run: () => void }[] = []
  let armedAt = Number.NEGATIVE_INFINITY
  /** The key pressed last belongs to a shortcut, and so does all that comes from holding it down. */
  let isOurs = false

  listen(
    window,
    'keydown',
    (event) => {
      // The first key's Ctrl may be pressed anew for the second one.
      if (event.key === 'Control' || event.key === 'Meta') return
      const chord = event.repeat ? undefined : findChord(event)
      if (!event.repeat) {
        isOurs = chord !== undefined || matchesChord(event, FIRST_KEY)
        armedAt = isOurs && !chord ? event.timeStamp : Number.NEGATIVE_INFINITY
      }
      if (!isOurs) return
      event.preventDefault()
      event.stopPropagation()
      chord?.run()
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

  function findChord(event: KeyboardEvent) {
    const pause = event.timeStamp - armedAt
    return chords.find(({ secondKey, withinMs }) => pause <= withinMs && matchesChord(event, secondKey))
  }
}
