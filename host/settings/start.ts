import { isDeepStrictEqual } from 'node:util'
import { refuse } from '@tarn-forge/common/ipc-result'
import { environmentProfiles } from '../environment/stored-entries'
import type { HostContext } from '../host-context'
import type { SettingsEditorSnapshot } from './channels'
import type { SettingsEnvelope } from './envelope'
import { createSettingsEditor } from './settings-editor'
import type { SettingsLoadIssue } from './settings-file'

/** After a page's write, every window has the new state, so the file's change isn't pushed for this long. */
const OWN_WRITE_IGNORE_MS = 400

/**
 * Serves the settings editor and notifies every window of changes made elsewhere. If the file was damaged at the
 * start, returns the reason and the name of its backup for the user.
 */
export function startSettingsService({
  router,
  settings,
  shell,
  status,
}: Pick<HostContext, 'router' | 'settings' | 'shell' | 'status'>): string | undefined {
  const editor = createSettingsEditor(settings, process.env, shell.secrets)
  let ownWrite: { snapshot: SettingsEditorSnapshot; until: number } | undefined

  const logIssue = ({ kind, message }: SettingsLoadIssue) =>
    status.logLine('aot', `[settings] ${kind}: ${message}`)
  let lastIssue = settings.takeLoadIssue()
  if (lastIssue) logIssue(lastIssue)
  const damage = lastIssue?.kind === 'corrupt-file' ? lastIssue.message : undefined
  // The start has reported it, together with the folder that it has opened.
  lastIssue ??= findUnknownProfile(settings.load())

  router.handle('settings:get', () => editor.get())
  router.handle('settings:set', (from, key, value = null) => {
    if (typeof key !== 'string') return refuse('settings:set expects a string key')
    const result = editor.set(key, value)
    if (!result.ok) return result
    ownWrite = { snapshot: result.snapshot, until: Date.now() + OWN_WRITE_IGNORE_MS }
    router.pushToOthers(from, 'settings:changed', result.snapshot)
    return result
  })

  settings.onChanged(() => {
    // An earlier load may have left the issue of a file that has been corrected since.
    settings.takeLoadIssue()
    const snapshot = editor.get()
    const issue = settings.takeLoadIssue() ?? findUnknownProfile(settings.load())
    // A migration warning recurs at every load, so it is reported only when it first appears.
    const isNewIssue = issue?.kind === 'corrupt-file' || issue?.message !== lastIssue?.message
    lastIssue = issue
    if (issue && isNewIssue) {
      logIssue(issue)
      router.broadcast('settings:changed', { ...snapshot, loadIssue: issue.message })
      return
    }
    const isEcho = ownWrite && Date.now() < ownWrite.until && isDeepStrictEqual(snapshot, ownWrite.snapshot)
    if (isEcho) return
    ownWrite = undefined
    router.broadcast('settings:changed', snapshot)
  })
  return damage
}

/** The settings editor refuses an unknown profile, but a manual edit can name one. */
function findUnknownProfile(settings: SettingsEnvelope): SettingsLoadIssue | null {
  const message = environmentProfiles.findUnknownActive(settings)
  return message
    ? {
        kind: 'unknown-profile',
        message: `${message}; the metadata folder stays as it is, and nothing is deployed until this is corrected`,
      }
    : null
}
