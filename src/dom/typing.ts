import { isCharacter } from './is-character'
import { listen } from './listen'

let lastTypedAt = Number.NEGATIVE_INFINITY
listen(window, 'keydown', (event) => void (isCharacter(event) && (lastTypedAt = performance.now())), true)

/** Whether the user has typed text in this window since then. `time` is a value of `performance.now()`. */
export const hasTypedSince = (time: number) => lastTypedAt > time
