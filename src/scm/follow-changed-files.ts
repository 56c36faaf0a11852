import { createDebounce } from '@tarn-forge/common/debounce'
import { bridge } from '../bridge'

/** Saves and rescans come in bursts; the status is read once per burst. */
const FILE_CHANGE_DEBOUNCE_MS = 500

/** Calls `refresh` after changes of files that a repository may contain. */
export function followChangedFiles(refresh: () => unknown): void {
  const refreshSoon = createDebounce(refresh, FILE_CHANGE_DEBOUNCE_MS).schedule
  bridge.aot.onIndexed(refreshSoon)
  bridge.fsops.onChanged(refreshSoon)
  // The folders that a build writes aren't watched.
  bridge.build.onState(({ building }) => !building && refreshSoon())
}
