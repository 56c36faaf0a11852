import { blockThread } from '@tarn-forge/common/block-thread'
import { errorCode } from '@tarn-forge/common/error-code'

const MAX_ATTEMPTS = 5
const RETRY_DELAY_MS = 20
const LOCKED_CODES = ['EBUSY', 'EPERM', 'EACCES']

/**
 * Retries a synchronous file operation a few times on Windows, where a virus scanner, an indexer or a backup
 * program may lock a file briefly.
 */
export function retryIfLocked<T>(operation: () => T, platform: NodeJS.Platform = process.platform): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return operation()
    } catch (error) {
      const isLocked = platform === 'win32' && LOCKED_CODES.includes(errorCode(error))
      if (!isLocked || attempt === MAX_ATTEMPTS) throw error
      blockThread(RETRY_DELAY_MS)
    }
  }
}
