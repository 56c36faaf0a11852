import { toErrorResult } from '@tarn-forge/common/ipc-result'
import { activateEntry, type EnvironmentHost } from '../environment/activate-entry'
import { metadataConfigs } from '../environment/stored-entries'
import { validateMetadataConfigFields } from './validate-fields'

/** Lists, stores, checks and activates the named metadata configurations. */
export function startMetadataConfigService(host: EnvironmentHost): void {
  const { router, settings } = host

  router.handle('metaconfig:list', () => {
    const { entries, active, errors } = metadataConfigs.list(settings.load())
    return { configs: entries, active, errors }
  })
  router.handle('metaconfig:active', () => metadataConfigs.active(settings.load()))
  router.handle('metaconfig:upsert', (_from, config) =>
    toErrorResult(() => settings.update((all) => metadataConfigs.upsert(all, config))),
  )
  router.handle('metaconfig:set-active', (_from, name) =>
    toErrorResult(async () => {
      const activated = await activateEntry(host, metadataConfigs, name)
      console.log(`[metaconfig] active config re-rooted to ${activated.root}`)
      return activated
    }),
  )
  router.handle('metaconfig:validate', (_from, config) =>
    toErrorResult(() => validateMetadataConfigFields(config)),
  )
}
