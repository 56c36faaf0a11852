import type { FSWatcher } from 'node:fs'
import { basename, dirname } from 'node:path'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { watchFolder } from './watch-folder'

/** One save causes several file system events. */
const DEBOUNCE_MS = 150

/**
 * Calls `onChange` once after each change of the file, for the lifetime of the process. It watches the folder,
 * because the file may not exist yet and every save replaces it.
 */
export function watchFile(path: string, onChange: () => void): void {
  const name = basename(path)
  const debounce = createDebounce(onChange, DEBOUNCE_MS)
  let watcher: FSWatcher
  try {
    watcher = watchFolder(dirname(path), (_event, changedName) => {
      // Some systems don't report which file changed.
      if (changedName !== null && changedName !== name) return
      debounce.schedule()
    })
  } catch (error) {
    // The system's limit on watchers may be reached. The file remains usable without change notifications.
    console.warn(`changes of ${name} will not be noticed: ${messageOf(error)}`)
    return
  }
  // The folder may be deleted while the application runs.
  watcher.on('error', () => watcher.close())
}
