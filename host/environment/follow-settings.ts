import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { SUPERSEDED } from '../aot/root-switch'
import { relativeInside } from '../disk/inside'
import type { HostContext } from '../host-context'
import type { SettingsFile } from '../settings/settings-file'
import { getWorkspace } from '../workspace/workspace-settings'
import { resolveCurrentMetadataRootAsync } from './metadata-root'
import { environmentProfiles, metadataConfigs } from './stored-entries'

/**
 * Opens the environment that the settings name, and switches all services to its metadata root, even if that is the
 * open one. Call it after changing the settings; the change then causes no second switch.
 */
export type ApplyRootSettings = () => Promise<{ root: string; unavailableReason: string | null }>

/** A change of one of these settings opens another environment or metadata root, wherever it is made. */
const ROOT_KEYS = [environmentProfiles.activeKey, metadataConfigs.activeKey, 'aotRoot']

/** Keeps the open context up to date with the settings, also when they are edited by hand. */
export function followSettings({
  settings,
  status,
  rootSwitch,
  openContext,
}: Pick<HostContext, 'settings' | 'status' | 'rootSwitch' | 'openContext'>): ApplyRootSettings {
  const readKeys = () => {
    const stored = settings.load()
    return ROOT_KEYS.map((key) => stored[key])
  }
  let applied = readKeys()

  async function apply() {
    applied = readKeys()
    const metadata = await resolveCurrentMetadataRootAsync(settings)
    const { root, configId, unavailableReason } = metadata
    if (unavailableReason) status.logLine('aot', unavailableReason)
    openContext.replace({ ...readSelection(), metadata })
    // The first step switches the index in the same tick, so nobody finds the new root with the old index.
    await openContext.follow(() => rootSwitch.hotSwapRoot(root, configId))
    return { root, unavailableReason }
  }

  /** What the settings name, besides the metadata root. */
  function readSelection() {
    const stored = settings.load()
    const workspace = getWorkspace(stored)
    // With an unknown profile, nothing is switched. The settings service reports it.
    if (environmentProfiles.findUnknownActive(stored)) return { workspace }
    return { environment: environmentProfiles.active(stored), workspace }
  }

  settings.onChanged(() => {
    if (isDeepStrictEqual(readKeys(), applied) || environmentProfiles.findUnknownActive(settings.load()))
      return openContext.replace(readSelection())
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
