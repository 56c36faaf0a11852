import { realpathSync, statSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { includesName, isToolFolder } from '@tarn-forge/common/model-rules'
import { type FolderEntry, listFolderSync } from './list-folder'

/** A folder below the metadata root that holds XML files. */
export interface MetadataFolder {
  /** Relative to the root, with "/"; empty for the root itself. */
  path: string
  /** The names of its XML files. */
  files: string[]
}

interface MetadataTree {
  /** The folders `<package>/Descriptor`. */
  descriptors: MetadataFolder[]
  /** Lazily lists all other folders, starting with the packages that `isFirst` selects. */
  elements(isFirst: (packageFolder: string) => boolean): Generator<MetadataFolder>
  /** Whether the folder, given by its path, belongs to what is listed. */
  covers(path: string): boolean
  /** Folders that couldn't be listed. Their files must not be treated as deleted. */
  unreadable: { path: string; error: unknown }[]
}

interface Folder {
  path: string
  /** The path with symbolic links resolved, used to detect cycles. */
  real: string
}

/** These folders contain compiler output or resources, never elements. */
const SKIPPED_FOLDERS = new Set(['bin', 'node_modules', 'xppmetadata', 'labelresources', 'resourcecontent'])
const DESCRIPTOR_FOLDER = /^descriptor$/i

/** Lists the whole root, or only the given packages. Fails when the root itself can't be listed. */
export function openMetadataTree(root: string, onlyPackages?: readonly string[]): MetadataTree {
  const unreadable: MetadataTree['unreadable'] = []
  const followed: string[] = []
  const top: Folder = { path: '', real: '' }
  let topEntries: FolderEntry[]
  try {
    top.real = realpathSync.native(root)
    topEntries = listFolderSync(root)
  } catch (error) {
    const reason = isMissing(error) ? 'it is not there' : messageOf(error)
    throw new Error(`cannot list the metadata root ${root}: ${reason}`, { cause: error })
  }
  const covers = (path: string) => !onlyPackages || includesName(onlyPackages, path.split('/')[0]!)
  const packages = subfolders(top, topEntries).filter(({ path }) => covers(path))

  return {
    covers,
    unreadable,
    descriptors: packages.flatMap(({ path }) =>
      list(path)
        .filter(({ name }) => DESCRIPTOR_FOLDER.test(name))
        .map(({ name }) => ({ path: `${path}/${name}`, files: xmlFiles(list(`${path}/${name}`)) })),
    ),
    *elements(isFirst) {
      const files = covers('') ? xmlFiles(topEntries) : []
      if (files.length > 0) yield { path: '', files }
      for (const folder of packages) if (isFirst(folder.path)) yield* walk(folder)
      for (const folder of packages) if (!isFirst(folder.path)) yield* walk(folder)
    },
  }

  function* walk(folder: Folder): Generator<MetadataFolder> {
    const entries = list(folder.path)
    const files = xmlFiles(entries)
    if (files.length > 0) yield { path: folder.path, files }
    for (const subfolder of subfolders(folder, entries)) {
      const isDescriptors = !folder.path.includes('/') && DESCRIPTOR_FOLDER.test(basename(subfolder.path))
      if (!isDescriptors) yield* walk(subfolder)
    }
  }

  function list(path: string): FolderEntry[] {
    try {
      return listFolderSync(join(root, path))
    } catch (error) {
      if (!isMissing(error)) unreadable.push({ path, error })
      return []
    }
  }

  function subfolders(parent: Folder, entries: FolderEntry[]): Folder[] {
    const folders: Folder[] = []
    for (const entry of entries) {
      if (!isIndexedFolderName(entry.name)) continue
      const path = parent.path === '' ? entry.name : `${parent.path}/${entry.name}`
      if (entry.isDirectory()) folders.push({ path, real: join(parent.real, entry.name) })
      else if (entry.isSymbolicLink()) {
        const target = linkedFolder(join(root, path))
        if (!target || !shouldFollowLink(target, parent)) continue
        followed.push(target)
        folders.push({ path, real: target })
      }
    }
    return folders
  }

  /** False if following the link would form a cycle, or visit a folder that the walk reaches anyway. */
  function shouldFollowLink(target: string, container: Folder): boolean {
    if (isWithin(top.real, target) || isWithin(container.real, target)) return false
    if (followed.some((folder) => isWithin(target, folder))) return false
    return !isWithin(target, top.real) || !relative(top.real, target).split(sep).every(isIndexedFolderName)
  }
}

/** Whether a folder with this name can contain elements. */
export function isIndexedFolderName(name: string): boolean {
  return !isToolFolder(name) && !SKIPPED_FOLDERS.has(name.toLowerCase())
}

function xmlFiles(entries: FolderEntry[]): string[] {
  const files: string[] = []
  for (const entry of entries) {
    const isFile = entry.isFile() || entry.isSymbolicLink()
    if (isFile && /\.xml$/i.test(entry.name)) files.push(entry.name)
  }
  return files
}

/** Returns the real path of a linked folder; null for a link to a file and for a broken link. */
function linkedFolder(path: string): string | null {
  try {
    return statSync(path).isDirectory() ? realpathSync.native(path) : null
  } catch {
    return null
  }
}

function isWithin(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep)
}
