import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { SUPERSEDED } from '../aot/root-switch'
import { relativeInside } from '../disk/inside'
import type { HostContext } from '../host-context'
import type { SettingsFile } from '../settings/settings-file'
import { resolveCurrentMetadataRootAsync } from './metadata-root'
import { environmentProfiles, metadataConfigs } from './stored-entries'

/**
 * Switches all services to the metadata root that the settings resolve to, even if it is the open one. Call it after
 * changing the settings; the change then causes no second switch.
 */
export type ApplyRootSettings = () => Promise<{ root: string; unavailableReason: string | null }>

/** A change of one of these switches the root, wherever it is made. */
const ROOT_KEYS = [environmentProfiles.activeKey, metadataConfigs.activeKey, 'aotRoot']

export function followRootSettings({
  settings,
  status,
  rootSwitch,
}: Pick<HostContext, 'settings' | 'status' | 'rootSwitch'>): ApplyRootSettings {
  const readKeys = () => {
    const stored = settings.load()
    return ROOT_KEYS.map((key) => stored[key])
  }
  let applied = readKeys()

  async function apply() {
    applied = readKeys()
    const { root, configId, unavailableReason } = await resolveCurrentMetadataRootAsync(settings)
    if (unavailableReason) status.logLine('aot', unavailableReason)
    await rootSwitch.hotSwapRoot(root, configId)
    return { root, unavailableReason }
  }

  settings.onChanged(() => {
    // With an unknown profile, nothing is switched. The settings service reports it.
    if (isDeepStrictEqual(readKeys(), applied) || environmentProfiles.findUnknownActive(settings.load()))
      return
    apply().catch((error) => {
      if (messageOf(error) !== SUPERSEDED) status.logLine('aot', `root switch failed: ${messageOf(error)}`)
    })
  })
  return apply
}

/**
 * Returns why the open metadata folder may not be the one of the active environment, or undefined if it is. The two
 * differ while a switch is about to begin, and after a change of the active profile's folder.
 */
export async function findRootMismatch(
  settings: Pick<SettingsFile, 'load'>,
  openRoot: string,
): Promise<string | undefined> {
  const unknown = environmentProfiles.findUnknownActive(settings.load())
  if (unknown) return `${unknown} — click the environment in the status bar and select one`
  const { root } = await resolveCurrentMetadataRootAsync(settings)
  if (relativeInside(root, openRoot) === '') return undefined
  return `the open metadata folder is ${openRoot}, but the settings name ${root} — open the right one with File → Open AOT Folder…`
}
