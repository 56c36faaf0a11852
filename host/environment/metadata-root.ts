import { existsSync } from 'node:fs'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { type SettingsEnvelope, textSetting } from '../settings/envelope'
import type { SettingsFile } from '../settings/settings-file'
import { detectUdeAssetsRoot, detectUdeAssetsRootSync } from '../ude-metadata/assets-folder'
import { defaultAotRoot } from './default-root'
import { environmentProfiles, metadataConfigs } from './stored-entries'

export interface MetadataRootResolution {
  root: string
  /** The named metadata configuration that the root comes from; it identifies the index database. */
  configId: string | null
  source: 'env-var' | 'config' | 'profile' | 'ude-assets' | 'legacy-setting' | 'default'
  /** A message for the user when the configured root can't be used. */
  unavailableReason: string | null
}

interface RootSources {
  /** The value of XPP_AOT_ROOT; it overrides all settings. */
  envRoot?: string
  defaultRoot: () => string
  /** Finds metadata that was downloaded for a UDE environment. */
  detectUdeAssets?: () => string | null
}

/** Takes the first source that names a folder: environment variable, configuration, profile, setting, default. */
export function resolveMetadataRoot(
  settings: SettingsEnvelope,
  { envRoot, defaultRoot, detectUdeAssets }: RootSources,
): MetadataRootResolution {
  const found = (root: string, source: MetadataRootResolution['source']) =>
    ({ root, configId: null, source, unavailableReason: null }) satisfies MetadataRootResolution

  if (envRoot?.trim()) return found(envRoot, 'env-var')

  const { name, customMetadataFolder } = metadataConfigs.active(settings)
  if (customMetadataFolder) {
    const missing = `metadata config ${JSON.stringify(name)} points at ${customMetadataFolder}, which does not exist on disk — create the folder or open another one (File → Open AOT Folder…)`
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
        'UDE metadata not downloaded yet — connect once with the Visual Studio Power Platform / UDE extension, or use Acquire UDE metadata… in Select Environment.',
    }
  }

  const legacyRoot = textSetting(settings, 'aotRoot')
  return legacyRoot ? found(legacyRoot, 'legacy-setting') : found(defaultRoot(), 'default')
}

/** Resolves the root from the current settings and environment variables. It blocks while it detects UDE metadata. */
export function resolveCurrentMetadataRoot(
  settings: Pick<SettingsFile, 'load'>,
  detectUdeAssets = detectUdeAssetsRootSync,
): MetadataRootResolution {
  const envRoot = pathFromEnvValue(process.env.XPP_AOT_ROOT)
  return resolveMetadataRoot(settings.load(), {
    envRoot,
    defaultRoot: defaultAotRoot,
    detectUdeAssets,
  })
}

/** Like `resolveCurrentMetadataRoot`, but keeps the host responsive during detection. Use it once windows are open. */
export async function resolveCurrentMetadataRootAsync(
  settings: Pick<SettingsFile, 'load'>,
): Promise<MetadataRootResolution> {
  const resolution = resolveCurrentMetadataRoot(settings, () => null)
  const needsDetection = resolution.source === 'default' && resolution.unavailableReason !== null
  if (!needsDetection) return resolution
  const detected = await detectUdeAssetsRoot()
  // The settings are read again, since the user may have switched during the scan.
  return resolveCurrentMetadataRoot(settings, () => detected)
}

interface RootChoice {
  /** Where the folder was stored: in the active configuration, the active profile, or the plain setting. */
  carrier: 'config' | 'profile' | 'legacy'
  configId: string | null
}

/**
 * Stores a folder that the user chose in the source with the highest precedence. It mutates `settings`:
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
