import { refuse } from '@tarn-forge/common/ipc-result'
import type { HostContext } from '../host-context'
import { createSettingsEditor } from './settings-editor'
import type { SettingsLoadIssue } from './settings-file'

/** A page that writes a setting gets the new state in the response, so file changes are ignored for this long. */
const OWN_WRITE_IGNORE_MS = 400

/** Serves the settings editor and notifies every window of changes made elsewhere. */
export function startSettingsService({
  router,
  settings,
  status,
}: Pick<HostContext, 'router' | 'settings' | 'status'>): void {
  const editor = createSettingsEditor(settings)
  let ignoreChangesUntil = 0

  const logIssue = ({ kind, message }: SettingsLoadIssue) =>
    status.logLine('aot', `[settings] ${kind}: ${message}`)
  const firstIssue = settings.takeLoadIssue()
  if (firstIssue) logIssue(firstIssue)

  router.handle('settings:get', () => editor.get())
  router.handle('settings:set', (_from, key, value = null) => {
    if (typeof key !== 'string') return refuse('settings:set expects a string key')
    const result = editor.set(key, value)
    if (result.ok) ignoreChangesUntil = Date.now() + OWN_WRITE_IGNORE_MS
    return result
  })

  settings.onChanged(() => {
    if (Date.now() < ignoreChangesUntil) return
    const snapshot = editor.get()
    // A syntax error in a manual edit resets every setting, so log the reason and the backup's name.
    const issue = settings.takeLoadIssue()
    if (issue?.kind === 'corrupt-file') logIssue(issue)
    router.broadcast('settings:changed', snapshot)
  })
}
