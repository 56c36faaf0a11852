import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { SUPERSEDED } from '../aot/root-switch'
import type { HostContext } from '../host-context'
import { getWorkspace } from '../workspace/workspace-settings'
import { resolveCurrentMetadataRoot } from './metadata-root'
import { environmentProfiles, metadataConfigs } from './stored-entries'

/**
 * Opens the environment that the settings name, and switches all services to its metadata root, even if that is the
 * open one. Call it after changing the settings; the change then causes no second switch.
 */
export type ApplyRootSettings = () => Promise<{ root: string; unavailableReason: string | null }>

/** A change of one of these settings opens another environment or metadata root, wherever it is made. */
const ROOT_KEYS = [environmentProfiles.activeKey, metadataConfigs.activeKey, 'aotRoot']

/**
 * Keeps the open context up to date with the settings, also when they are edited by hand. `opened` are the settings with
 * which the context was opened: others than now if their file was locked then.
 */
export function followSettings(
  {
    settings,
    status,
    rootSwitch,
    openContext,
  }: Pick<HostContext, 'settings' | 'status' | 'rootSwitch' | 'openContext'>,
  opened = settings.load(),
): ApplyRootSettings {
  const readKeys = (stored = settings.load()) => ROOT_KEYS.map((key) => stored[key])
  let applied = readKeys(opened)

  async function apply() {
    const keys = readKeys()
    applied = keys
    const metadata = await resolveCurrentMetadataRoot(settings)
    // The user may have chosen something else while the folder was looked for.
    if (!isDeepStrictEqual(readKeys(), keys)) throw new Error(SUPERSEDED)
    const { root, configId, unavailableReason } = metadata
    if (unavailableReason) status.logLine('aot', unavailableReason)
    const stored = settings.load()
    const environment = environmentProfiles.active(stored)
    // With an unknown profile, the open environment stays. The settings service reports it.
    const isUnknown = environmentProfiles.findUnknownActive(stored) !== undefined
    openContext.replace({ ...(!isUnknown && { environment }), workspace: getWorkspace(stored), metadata })
    // The first step switches the index in the same tick, so nobody finds the new root with the old index.
    await openContext.follow(() => rootSwitch.hotSwapRoot(root, configId))
    return { root, unavailableReason }
  }

  function follow() {
    const stored = settings.load()
    if (!isDeepStrictEqual(readKeys(stored), applied) && !environmentProfiles.findUnknownActive(stored)) {
      apply().catch((error) => {
        if (messageOf(error) !== SUPERSEDED) status.logLine('aot', `root switch failed: ${messageOf(error)}`)
      })
      return
    }
    // Only `apply` opens another environment, together with its folder. The implicit one has no profile.
    const { name, metadataRoot } = openContext.current().environment
    const environment = metadataRoot ? environmentProfiles.find(stored, name) : null
    openContext.replace({ ...(environment && { environment }), workspace: getWorkspace(stored) })
  }
  settings.onChanged(follow)
  // The end of the lock may have been reported already. By then, all services have added their steps.
  setImmediate(follow)
  return apply
}
