import { join } from 'node:path'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { isInside, isRealPathInside, isSameFolder, isSamePath } from '../disk/inside'
import { listSetting, type SettingsEnvelope } from '../settings/envelope'
import { PACKAGES_FOLDER } from '../ude-metadata/layout'
import type { MetadataRootResolution } from './metadata-root'
import type { OpenContext } from './open-context'
import { environmentProfiles } from './stored-entries'

export interface FolderOwner {
  name: string
  metadataRoot: string
}

/**
 * Returns the environments that a metadata folder belongs to, unless it also belongs to the one whose own folder is
 * `ownFolder`. A folder can have several owners, such as two environments of one customer, or none. Invalid profiles
 * count, too: a typing error in a URL must not give the customer's folder away.
 */
export async function findOtherOwners(
  settings: SettingsEnvelope,
  folder: string,
  ownFolder: string,
): Promise<FolderOwner[]> {
  if (await isNamedBy(ownFolder, folder)) return []
  const profiles = listSetting(settings, environmentProfiles.entriesKey)
    .map(fieldsOf)
    .map(({ name, metadataRoot }) => ({
      name: optionalString(name) ?? '(unnamed)',
      metadataRoot: optionalString(metadataRoot) ?? '',
    }))
  const areOwners = await Promise.all(profiles.map(({ metadataRoot }) => isNamedBy(metadataRoot, folder)))
  return profiles.filter((_, index) => areOwners[index])
}

/** Returns whether `findOtherOwners` finds any. */
export async function belongsToOthers(
  settings: SettingsEnvelope,
  folder: string,
  ownFolder: string,
): Promise<boolean> {
  return (await findOtherOwners(settings, folder, ownFolder)).length > 0
}

/** Whether a profile with this metadata folder means `folder`, or something in it. Links are followed. */
async function isNamedBy(metadataRoot: string, folder: string): Promise<boolean> {
  if (!metadataRoot.trim()) return false
  // A profile can name the folder of a platform version, whose packages are one level down.
  const packages = join(metadataRoot, PACKAGES_FOLDER)
  try {
    return (await isRealPathInside(folder, metadataRoot)) || (await isSameFolder(packages, folder))
  } catch {
    return false // A folder that can't be read, such as one on a disconnected drive, isn't open either.
  }
}

/**
 * Returns a function that checks whether a file is in the metadata folder of another environment only. It follows no
 * links, because that folder may be on a drive that is gone.
 */
export function createForeignFileCheck(
  settings: SettingsEnvelope,
  { environment, metadata }: Pick<OpenContext, 'environment' | 'metadata'>,
): (path: string) => boolean {
  const others = listSetting(settings, environmentProfiles.entriesKey).map(
    (profile) => optionalString(fieldsOf(profile).metadataRoot) ?? '',
  )
  const isInAny = (folders: string[], path: string) =>
    folders.some((folder) => folder.trim() !== '' && isInside(folder, path))
  return (path) => isInAny(others, path) && !isInAny([metadata.root, environment.metadataRoot], path)
}

/** Returns why nothing of the open metadata folder may be sent to the open environment, or undefined if it may. */
export async function findForeignFolder(
  settings: SettingsEnvelope,
  { environment, metadata }: Pick<OpenContext, 'environment' | 'metadata'>,
): Promise<string | undefined> {
  const unknown = environmentProfiles.findUnknownActive(settings)
  if (unknown) return `${unknown} — click the environment in the status bar and select one`
  const owners = await findOtherOwners(settings, metadata.root, environment.metadataRoot)
  if (owners.length === 0) return undefined
  const names = owners.map(({ name }) => `"${name}"`).join(' and ')
  return `the open metadata folder ${metadata.root} belongs to ${names}, not to "${environment.name}" — select the right environment in the status bar, or open another folder with File → Open AOT Folder…`
}

const OPEN_ANOTHER = 'File → Open AOT Folder… opens another.'
const CAUSES: Record<MetadataRootResolution['source'], string> = {
  'env-var': `XPP_AOT_ROOT is set. ${OPEN_ANOTHER}`,
  config: `a metadata configuration is active. ${OPEN_ANOTHER}`,
  profile: 'the profile was changed later. Select the environment again to open its folder.',
  'ude-assets': `that folder does not exist. ${OPEN_ANOTHER}`,
  'legacy-setting': `another folder was chosen. ${OPEN_ANOTHER}`,
  default: `that folder does not exist. ${OPEN_ANOTHER}`,
}

/** Tells the user that the open metadata folder isn't the one that the environment's profile names, or returns null. */
export function explainOtherFolder({
  environment,
  metadata,
}: Pick<OpenContext, 'environment' | 'metadata'>): string | null {
  const { name, metadataRoot } = environment
  if (!metadataRoot || isSamePath(metadataRoot, metadata.named ?? metadata.root)) return null
  return `The open metadata folder is ${metadata.root}, not ${metadataRoot} of "${name}", because ${CAUSES[metadata.source]}`
}
