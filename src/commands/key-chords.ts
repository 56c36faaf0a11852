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
  let armedAt: number | undefined

  listen(
    window,
    'keydown',
    (event) => {
      // The first key's Ctrl may be pressed anew for the second one.
      if (event.key === 'Control' || event.key === 'Meta') return
      const pause = armedAt === undefined ? Number.POSITIVE_INFINITY : event.timeStamp - armedAt
      armedAt = undefined
      const chord = chords.find(
        ({ secondKey, withinMs }) => pause <= withinMs && matchesChord(event, secondKey),
      )
      if (!chord) {
        if (!matchesChord(event, FIRST_KEY)) return
        armedAt = event.timeStamp
      }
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
}
