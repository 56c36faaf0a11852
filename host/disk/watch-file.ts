import { type FSWatcher, watch } from 'node:fs'
import { basename, dirname } from 'node:path'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'

/** One save gives several notices; this long after the last of them the file is quiet. */
const QUIET_MS = 150

/**
 * Calls back once after every change of the file, for as long as the process runs. The file is watched by its name in
 * the folder: it may not be there yet, and every save puts a new one in its place.
 */
export function watchFile(path: string, changed: () => void): void {
  const name = basename(path)
  const debounce = createDebounce(changed, QUIET_MS)
  let watcher: FSWatcher
  try {
    watcher = watch(dirname(path), { persistent: false }, (_event, changedName) => {
      // Some systems don't say which file changed.
      if (changedName !== null && changedName !== name) return
      debounce.schedule()
    })
  } catch (error) {
    // The system's watches may be used up. The file serves all the same; only notices are missing.
    console.warn(`changes of ${name} will not be noticed: ${messageOf(error)}`)
    return
  }
  // The folder can vanish while the application runs.
  watcher.on('error', () => watcher.close())
}
