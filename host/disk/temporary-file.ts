import { randomUUID } from 'node:crypto'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { removePath, removePathSync } from '@tarn-forge/common/remove-path'

export interface TemporaryFile {
  path: string
  /** Makes a system error name the target, because the user doesn't know the temporary file. Returns the error. */
  explain(error: unknown): unknown
  /** Removes the file or folder if it still exists. Never throws. */
  dispose(): void
}

const TEMPORARY_NAME = /^\.[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/
/** A folder can hold tens of thousands of files, so a burst of writes shares one scan. */
const RESCAN_DELAY_MS = 2000

const namesInUse = new Set<string>()
const recentlyScannedFolders = new Set<string>()

/**
 * Reserves a temporary name in the target's folder; the caller creates the file. Temporary files that a killed
 * process left in that folder are removed in the background.
 */
export function temporaryFileBeside(target: string): TemporaryFile {
  const folder = dirname(target)
  const path = join(folder, `.${randomUUID()}.tmp`)
  namesInUse.add(basename(path))
  void removeAbandonedFiles(folder)
  return {
    path,
    explain(error) {
      // Only then: the message of an AbortError can't be set.
      if (error instanceof Error && error.message.includes(path))
        error.message = error.message.replace(`'${path}' -> `, '').replace(path, target)
      return error
    },
    dispose() {
      // What stays is removed by a later write in this folder.
      removeWhenFree(path)
      namesInUse.delete(basename(path))
    },
  }
}

/** Removes the temporary files that a killed process left in the folder. */
export async function removeAbandonedFiles(folder: string): Promise<void> {
  if (recentlyScannedFolders.has(folder)) return
  recentlyScannedFolders.add(folder)
  // If the folder is unusable, the write itself reports that.
  for (const name of await readdir(folder).catch(() => [])) {
    if (!TEMPORARY_NAME.test(name) || namesInUse.has(name)) continue
    // A deleted folder can have thousands of files. What another program has open is removed by a later write.
    await removePath(join(folder, name)).catch(() => {})
  }
  setTimeout(() => recentlyScannedFolders.delete(folder), RESCAN_DELAY_MS).unref()
}

/**
 * Removes a file or folder that only costs space. Never throws: while another program has it open, this goes on in the
 * background for some seconds.
 */
export function removeWhenFree(path: string): void {
  try {
    removePathSync(path, { timeoutMs: 0 })
  } catch {
    removePath(path).catch(() => {})
  }
}
