/*
 * Connects the "metaconfig" requests to the configurations kept in the settings. Each request
 * loads or updates the settings anew, so nothing is cached here. Storing a configuration leaves
 * the root alone; activating one stores its name and then applies the settings.
 */
import { toErrorResult } from '@tarn-forge/common/ipc-result'
import { validateMetadataConfig } from '@tarn-forge/environment'
import { requirePackagesFolder } from '../aot/find-packages-folder'
import type { ApplyRootSettings } from '../environment/follow-settings'
import { metadataConfigs } from '../environment/stored-entries'
import type { HostContext } from '../host-context'
import { validateMetadataConfigFields } from './validate-fields'

/** Lists, stores, checks and activates the named metadata configurations. */
export function startMetadataConfigService(
  { router, settings }: Pick<HostContext, 'router' | 'settings'>,
  applyRootSettings: ApplyRootSettings,
): void {
  router.handle('metaconfig:list', () => {
    const { entries, active, errors } = metadataConfigs.list(settings.load())
    return { configs: entries, active, errors }
  })
  router.handle('metaconfig:active', () => metadataConfigs.active(settings.load()))
  router.handle('metaconfig:upsert', (_from, config) =>
    toErrorResult(async () => {
      // Both checks come before the update, so a configuration that fails either leaves the
      // settings as they were.
      await requirePackagesFolder(validateMetadataConfig(config).customMetadataFolder)
      settings.update((all) => metadataConfigs.upsert(all, config))
    }),
  )
  router.handle('metaconfig:set-active', (_from, name) =>
    toErrorResult(async () => {
      // The name stays stored if the switch fails.
      settings.update((all) => metadataConfigs.setActive(all, name))
      // Takes no name, so the new one must already be stored when this runs.
      const activated = await applyRootSettings()
      console.log(`[metaconfig] active config re-rooted to ${activated.root}`)
      return activated
    }),
  )
  // Defects in the configuration come back as a successful result with `valid` false; an error
  // result means that the check itself threw.
  router.handle('metaconfig:validate', (_from, config) =>
    toErrorResult(() => validateMetadataConfigFields(config)),
  )
}
