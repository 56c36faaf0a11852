import { existsSync } from 'node:fs'
import { isWholePath, needsWholePath, pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { findPackagesFolders } from '../aot/find-packages-folder'
import { type SettingsEnvelope, textSetting } from '../settings/envelope'
import type { SettingsFile } from '../settings/settings-file'
import { detectUdeAssetsRoot } from '../ude-metadata/assets-folder'
import { defaultAotRoot, perUserAotRoot } from './default-root'
import { belongsToOthers } from './folder-owners'
import { environmentProfiles, metadataConfigs } from './stored-entries'

export interface MetadataRootResolution {
  root: string
  /** The folder that the source names, if it isn't `root`, the folder near it that holds the packages. */
  named?: string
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
  /** Finds downloaded metadata that the active UDE environment may use. */
  detectUdeAssets: () => Promise<string | null>
}

/**
 * Takes the first source that names a folder: environment variable, configuration, profile, setting, default. What
 * replaces a missing folder or profile never belongs to another environment.
 */
export async function resolveMetadataRoot(
  settings: SettingsEnvelope,
  sources: RootSources,
): Promise<MetadataRootResolution> {
  const unknownProfile = environmentProfiles.findUnknownActive(settings)
  const found = await openPackagesFolder(await findRoot(settings, sources, unknownProfile !== undefined))
  if (!unknownProfile || found.unavailableReason) return found
  const unavailableReason = `${unknownProfile}; ${found.root} is open, and nothing is deployed until this is corrected`
  return { ...found, unavailableReason }
}

/**
 * One level too high or too low, no model would be recognized, and thus Microsoft's code not protected. Dialogs offer
 * the right folder or refuse the wrong one, but settings are also edited by hand.
 */
async function openPackagesFolder(found: MetadataRootResolution): Promise<MetadataRootResolution> {
  if (found.unavailableReason) return found
  const named = found.root
  const [root] = await findPackagesFolders(named)
  if (!root) return found
  const unavailableReason = `${named} isn't the folder that holds the packages; ${root} is open`
  return { ...found, root, named, unavailableReason }
}

async function findRoot(
  settings: SettingsEnvelope,
  { envRoot, defaultRoot, detectUdeAssets }: RootSources,
  isProfileUnknown: boolean,
): Promise<MetadataRootResolution> {
  const found = (
    root: string,
    source: MetadataRootResolution['source'],
    unavailableReason: string | null = null,
  ): MetadataRootResolution => ({ root, configId: null, source, unavailableReason })

  if (envRoot?.trim()) return found(envRoot, 'env-var')

  const { name: configId, customMetadataFolder } = metadataConfigs.active(settings)
  if (customMetadataFolder) {
    const missing = `metadata config ${JSON.stringify(configId)} points at ${customMetadataFolder}, which does not exist on disk — create the folder or open another one (File → Open AOT Folder…)`
    const reason = existsSync(customMetadataFolder) ? null : missing
    return { ...found(customMetadataFolder, 'config', reason), configId }
  }

  const { kind, name, metadataRoot } = environmentProfiles.active(settings)
  // Profiles of earlier versions can have any text here, for a folder that is yet to be downloaded.
  const isFolder = isWholePath(metadataRoot)
  if (isFolder && (kind === 'local-onebox' || existsSync(metadataRoot))) return found(metadataRoot, 'profile')

  const unlessTaken = async (folder: string) =>
    (await belongsToOthers(settings, folder, metadataRoot)) ? perUserAotRoot() : folder
  if (kind === 'ude') {
    const missing = `${metadataRoot}, the metadata folder of "${name}", does not exist`
    const assets = await detectUdeAssets()
    if (assets) return found(assets, 'ude-assets', `${missing}; the downloaded metadata in ${assets} is open`)
    const root = await unlessTaken(defaultRoot())
    const reason = `UDE metadata not downloaded yet: ${missing}; ${root} is open — connect once with the Visual Studio Power Platform / UDE extension, or use Acquire UDE metadata… in Select Environment`
    return found(root, 'default', reason)
  }

  const named = textSetting(settings, 'aotRoot') ?? ''
  const isUsable = isWholePath(named)
  const usual = isUsable ? named : defaultRoot()
  const root = isProfileUnknown || metadataRoot ? await unlessTaken(usual) : usual
  const problem = metadataRoot
    ? `the metadata folder of "${name}": ${needsWholePath(metadataRoot)}`
    : named && !isUsable && `the setting aotRoot: ${needsWholePath(named)}`
  return found(root, isUsable ? 'legacy-setting' : 'default', problem ? `${problem}; ${root} is open` : null)
}

/** Resolves the root from the current settings and environment variables. The search for UDE metadata takes a while. */
export function resolveCurrentMetadataRoot(
  settings: Pick<SettingsFile, 'load'>,
): Promise<MetadataRootResolution> {
  const stored = settings.load()
  return resolveMetadataRoot(stored, {
    envRoot: pathFromEnvValue(process.env.XPP_AOT_ROOT),
    defaultRoot: defaultAotRoot,
    detectUdeAssets: () => findDownloadedMetadata(stored),
  })
}

/** Returns the newest downloaded UDE metadata that doesn't belong to another environment than the active one. */
export function findDownloadedMetadata(settings: SettingsEnvelope): Promise<string | null> {
  const { metadataRoot } = environmentProfiles.active(settings)
  return detectUdeAssetsRoot((folder) => belongsToOthers(settings, folder, metadataRoot))
}

interface RootChoice {
  /** Where the folder was stored: in the active configuration, the active profile, or the plain setting. */
  carrier: 'config' | 'profile' | 'legacy'
  configId: string | null
  /** The folder that a configuration or profile named before, and what it is called. */
  replaced?: { folder: string; owner: string }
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
    const replaced = { folder: config.customMetadataFolder, owner: `metadata configuration ${config.name}` }
    return { carrier: 'config', configId: config.name, replaced }
  }
  const profile = environmentProfiles.explicitActive(settings)
  if (profile) {
    environmentProfiles.upsert(settings, { ...profile, metadataRoot: folder })
    const replaced = { folder: profile.metadataRoot, owner: `environment ${profile.name}` }
    return { carrier: 'profile', configId: null, replaced }
  }
  settings.aotRoot = folder
  return { carrier: 'legacy', configId: null }
}
