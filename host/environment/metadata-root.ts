import { existsSync } from 'node:fs'
import type { EnvironmentProfile } from '@tarn-forge/environment'
import { pathFromEnvValue } from '../disk/typed-path'
import { type SettingsEnvelope, textSetting } from '../settings/envelope'
import type { SettingsFile } from '../settings/settings-file'
import { defaultAotRoot } from './default-root'
import { environmentProfiles, metadataConfigs } from './stored-entries'

interface MetadataRootResolution {
  root: string
  /** The named metadata configuration that decided the root; it keys the index. */
  configId: string | null
  source: 'env-var' | 'config' | 'profile' | 'ude-assets' | 'legacy-setting' | 'default'
  /** Tells the user why the root is not the one configured. */
  unavailableReason: string | null
}

interface RootSources {
  /** The value of XPP_AOT_ROOT; it wins over everything stored. */
  envRoot?: string
  defaultRoot: () => string
  /** Finds metadata that was downloaded for a UDE environment. */
  detectUdeAssets?: () => string | null
}

/** The first source that names a folder decides: variable, configuration, profile, plain setting, default. */
export function resolveMetadataRoot(
  settings: SettingsEnvelope,
  { envRoot, defaultRoot, detectUdeAssets }: RootSources,
): MetadataRootResolution {
  const found = (root: string, source: MetadataRootResolution['source']) =>
    ({ root, configId: null, source, unavailableReason: null }) satisfies MetadataRootResolution

  if (envRoot?.trim()) return found(envRoot, 'env-var')

  const { name, customMetadataFolder } = metadataConfigs.active(settings)
  if (customMetadataFolder) {
    const missing = `metadata config ${JSON.stringify(name)} points at ${customMetadataFolder}, which does not exist on disk — fix it via metaconfig:validate/upsert or the folder will index as empty`
    return {
      ...found(customMetadataFolder, 'config'),
      configId: name,
      unavailableReason: existsSync(customMetadataFolder) ? null : missing,
    }
  }

  const { kind, metadataRoot } = environmentProfiles.active(settings)
  if (metadataRoot && (kind === 'local-onebox' || existsSync(metadataRoot)))
    return found(metadataRoot, 'profile')
  if (kind === 'ude') {
    const assets = detectUdeAssets?.()
    if (assets) return found(assets, 'ude-assets')
    return {
      ...found(defaultRoot(), 'default'),
      unavailableReason:
        'UDE metadata not downloaded yet — connect with the Visual Studio Power Platform / UDE extension once, or set metadataRoot explicitly on the profile.',
    }
  }

  const legacyRoot = textSetting(settings, 'aotRoot')
  return legacyRoot ? found(legacyRoot, 'legacy-setting') : found(defaultRoot(), 'default')
}

/** The root for the settings and the environment as they are now. */
export function resolveCurrentMetadataRoot(settings: Pick<SettingsFile, 'load'>): MetadataRootResolution {
  const envRoot = pathFromEnvValue(process.env.XPP_AOT_ROOT)
  return resolveMetadataRoot(settings.load(), { envRoot, defaultRoot: defaultAotRoot })
}

/** The profile in force now; read it at each use, so that a switch counts at once. */
export function getActiveProfile(settings: Pick<SettingsFile, 'load'>): EnvironmentProfile {
  return environmentProfiles.active(settings.load())
}

interface RootChoice {
  /** What holds the folder now: the active configuration, the active profile, or the plain setting. */
  carrier: 'config' | 'profile' | 'legacy'
  configId: string | null
}

/**
 * Puts a folder that the user chose where the next resolution looks first. It changes the settings it is given:
 *
 *     const { carrier, configId } = settings.update((all) => retargetRootChoice(all, folder))
 */
export function retargetRootChoice(settings: SettingsEnvelope, folder: string): RootChoice {
  const config = metadataConfigs.explicitActive(settings)
  if (config) {
    metadataConfigs.upsert(settings, { ...config, customMetadataFolder: folder })
    return { carrier: 'config', configId: config.name }
  }
  const profile = environmentProfiles.explicitActive(settings)
  if (profile) environmentProfiles.upsert(settings, { ...profile, metadataRoot: folder })
  else settings.aotRoot = folder
  return { carrier: profile ? 'profile' : 'legacy', configId: null }
}
