import { retryIfLocked } from '../../disk/retry-if-locked'

/** Half a second, as for deletions. */
const MAX_ATTEMPTS = 25

/** Like `retryIfLocked`, but for longer, because nobody waits for the thread of the git process. */
export const retryLonger = <T>(operation: () => T): T =>
  retryIfLocked(operation, { maxAttempts: MAX_ATTEMPTS })
