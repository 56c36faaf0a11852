import { stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { isInside, isRealPathInside, isSameFolder, isSamePath, listLinks } from '../disk/inside'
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
  const profiles = listFolderOwners(settings)
  const areOwners = await Promise.all(profiles.map(({ metadataRoot }) => isNamedBy(metadataRoot, folder)))
  return profiles.filter((_, index) => areOwners[index])
}

function listFolderOwners(settings: SettingsEnvelope): FolderOwner[] {
  return listSetting(settings, environmentProfiles.entriesKey)
    .map(fieldsOf)
    .map(({ name, metadataRoot }) => ({
      name: optionalString(name) ?? '(unnamed)',
      metadataRoot: optionalString(metadataRoot) ?? '',
    }))
}

/** Returns the first environment whose metadata folder has this model folder, or a link to it or its package. */
export async function findModelOwner(
  settings: SettingsEnvelope,
  modelFolder: string,
): Promise<FolderOwner | undefined> {
  const relPath = join(basename(dirname(modelFolder)), basename(modelFolder))
  for (const owner of listFolderOwners(settings)) {
    const own = owner.metadataRoot && join(owner.metadataRoot, relPath)
    if (own && (await isSameFolder(own, modelFolder).catch(() => false))) return owner
  }
  return undefined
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
 * Returns a function that checks whether a file is in the metadata folder of another environment only. Packages and
 * models that both folders link from the same place belong to both.
 */
export async function createForeignFileCheck(
  settings: SettingsEnvelope,
  { environment, metadata }: Pick<OpenContext, 'environment' | 'metadata'>,
): Promise<(path: string) => boolean> {
  const own = [metadata.root, environment.metadataRoot].filter((folder) => folder.trim() !== '')
  const others = listSetting(settings, environmentProfiles.entriesKey)
    .map((profile) => optionalString(fieldsOf(profile).metadataRoot) ?? '')
    .filter((folder) => folder.trim() !== '' && !own.some((ownFolder) => isSamePath(ownFolder, folder)))
  const links = others.length > 0 ? await listLinks(metadata.root).catch(() => []) : []
  const shared = await Promise.all(
    others.map((other) =>
      Promise.race([
        findSharedLinks(metadata.root, other, links),
        delay(DRIVE_TIMEOUT_MS, [], { ref: false }),
      ]),
    ),
  )
  const isInAny = (folders: string[], path: string) => folders.some((folder) => isInside(folder, path))
  return (path) => isInAny(others, path) && !isInAny([...own, ...shared.flat()], path)
}

/** The other folder may be on a drive that is gone, which can take a minute to be reported. */
const DRIVE_TIMEOUT_MS = 1000

async function findSharedLinks(root: string, other: string, links: string[]): Promise<string[]> {
  // On such a drive, asking for all links at once would block every other file operation.
  if (!(await stat(other).catch(() => null))) return []
  const isShared = await Promise.all(
    links.map((link) => isSameFolder(join(root, link), join(other, link)).catch(() => false)),
  )
  return links.filter((_, index) => isShared[index]).map((link) => join(other, link))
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
