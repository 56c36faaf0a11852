import { blockThread } from '@tarn-forge/common/block-thread'
import { errorCode } from '@tarn-forge/common/error-code'

const TRIES = 5
const PAUSE_MS = 20
const HELD = ['EBUSY', 'EPERM', 'EACCES']

/**
 * In Windows a virus scanner, an indexer or a backup may hold a file for a moment, and nobody else can read, rename
 * or remove it then: the operation is tried again a few times.
 */
export function retryIfLocked<T>(operation: () => T, platform: NodeJS.Platform = process.platform): T {
  for (let tries = 1; ; tries++) {
    try {
      return operation()
    } catch (error) {
      if (platform !== 'win32' || tries === TRIES || !HELD.includes(errorCode(error))) throw error
      blockThread(PAUSE_MS)
    }
  }
}
