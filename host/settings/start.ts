import { refuse } from '@tarn-forge/common/ipc-result'
import type { HostContext } from '../host-context'
import { createSettingsEditor } from './settings-editor'
import type { SettingsLoadIssue } from './settings-file'

/** The page that writes a setting gets the new state as its answer; the file's echo of that write is no news. */
const ECHO_MS = 400

/** Serves the settings editor and tells every window of changes made elsewhere. */
export function startSettingsService({
  router,
  settings,
  status,
}: Pick<HostContext, 'router' | 'settings' | 'status'>): void {
  const editor = createSettingsEditor(settings)
  let echoUntil = 0

  const tell = ({ kind, message }: SettingsLoadIssue) =>
    status.logLine('aot', `[settings] ${kind}: ${message}`)
  const firstIssue = settings.takeLoadIssue()
  if (firstIssue) tell(firstIssue)

  router.handle('settings:get', () => editor.get())
  router.handle('settings:set', (_from, key, value = null) => {
    if (typeof key !== 'string') return refuse('settings:set expects a string key')
    const result = editor.set(key, value)
    if (result.ok) echoUntil = Date.now() + ECHO_MS
    return result
  })

  settings.onChanged(() => {
    if (Date.now() < echoUntil) return
    const snapshot = editor.get()
    // A slip in a hand edit resets every setting; whoever wonders finds the reason and the backup in the log.
    const issue = settings.takeLoadIssue()
    if (issue?.kind === 'corrupt-file') tell(issue)
    router.broadcast('settings:changed', snapshot)
  })
}
