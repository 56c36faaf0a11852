import { lstatSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import { blockThread } from '@tarn-forge/common/block-thread'
import { isLocked } from '@tarn-forge/common/remove-path'
import { withoutWatches } from './watch-tree'

const MAX_ATTEMPTS = 5
const RETRY_DELAY_MS = 20
/** A virus scanner holds new files for seconds, and Windows renames no folder while a file in it is open. */
const SCAN_TIMEOUT_MS = 10_000
const SCAN_RETRY_DELAY_MS = 200
/** Covers a scan of the file. If the user has it open in another program, the operation fails after this time. */
const FILE_TIMEOUT_MS = 2000

/**
 * Retries a synchronous file operation a few times on Windows, where a virus scanner, an indexer or a backup
 * program may lock a file briefly.
 */
export function retryIfLocked<T>(
  operation: () => T,
  { maxAttempts = MAX_ATTEMPTS, platform = process.platform } = {},
): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return operation()
    } catch (error) {
      if (!isLocked(error, platform) || attempt === maxAttempts) throw error
      blockThread(RETRY_DELAY_MS)
    }
  }
}

/**
 * Retries an operation that renames `path`, without blocking the thread. Take `changeFiles` inside the operation, so
 * that saves can run between the attempts. A file is retried only briefly, because the user may have it open, unless it
 * is new. In a folder, this process has no watches meanwhile.
 */
export async function retryRename<T>(
  path: string,
  operation: () => T | Promise<T>,
  { isNew = false, platform = process.platform }: { isNew?: boolean; platform?: NodeJS.Platform } = {},
): Promise<T> {
  const isFolder = lstatSync(path, { throwIfNoEntry: false })?.isDirectory()
  const mayBeScanned = isNew || isFolder
  const attempt = () => retryFor(mayBeScanned ? SCAN_TIMEOUT_MS : FILE_TIMEOUT_MS, operation, platform)
  return isFolder ? withoutWatches(path, attempt) : attempt()
}

/**
 * Retries a save that the user waits for, without blocking the thread. If possible, take `changeFiles` inside the
 * operation, so that other saves can run between the attempts.
 */
export function retrySave<T>(save: () => Promise<T>, platform = process.platform): Promise<T> {
  return retryFor(FILE_TIMEOUT_MS, save, platform)
}

async function retryFor<T>(
  timeoutMs: number,
  operation: () => T | Promise<T>,
  platform: NodeJS.Platform,
): Promise<T> {
  const deadline = performance.now() + timeoutMs
  for (;;) {
    try {
      return await operation()
    } catch (error) {
      if (!isLocked(error, platform) || performance.now() >= deadline) throw error
      await delay(SCAN_RETRY_DELAY_MS)
    }
  }
}
