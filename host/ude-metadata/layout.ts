import { type Dir, existsSync, lstatSync, opendirSync, type Stats } from 'node:fs'
import { basename, join } from 'node:path'
import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import { type FolderEntry, listablePath, resolveEntrySync } from '@tarn-forge/metadata-index/list-folder'
import { runInSlices, type ScanSteps } from './scan-steps'

export type LayoutCheck = Result

/** Deep enough for `<candidate>/<folder of packages>/<package>/<model>/AxClass/<element>.xml`. */
const SCAN_DEPTH = 4
const DESCRIPTOR = 'Descriptor'
/** How many folders an archive can have around its packages. */
const WRAPPER_DEPTH = 3

/** The folder of a platform version that holds its packages. */
export const PACKAGES_FOLDER = 'PackagesLocalDirectory'

/** Checks that a folder holds a model descriptor and an element file. An invalid folder may need a full scan. */
export function validateMetadataRootCandidate(folder: string): Promise<LayoutCheck> {
  return runInSlices(checkLayout(folder))
}

/** Returns whether the folder directly holds package folders. */
function looksLikeModelFolder(folder: string): boolean {
  for (const entry of entriesOf(folder)) {
    if (entry.isDirectory() && existsSync(join(folder, entry.name, DESCRIPTOR))) return true
  }
  return false
}

/** A platform version's folder keeps its packages and tools one level down; other folders are returned as they are. */
export function packagesFolderOf(folder: string): string {
  const nested = join(folder, PACKAGES_FOLDER)
  return !looksLikeModelFolder(folder) && looksLikeModelFolder(nested) ? nested : folder
}

/** Returns the folder of packages that is nearest to the top of a folder, possibly the folder itself. */
export function findPackagesFolder(folder: string): Promise<string | undefined> {
  return runInSlices(searchPackages(folder))
}

/** Lists a folder lazily, so that a caller can stop early in a large one. An unreadable folder counts as empty. */
export function* entriesOf(folder: string): Generator<FolderEntry> {
  let listing: Dir | undefined
  try {
    listing = opendirSync(listablePath(folder))
    for (let entry = listing.readSync(); entry; entry = listing.readSync())
      yield resolveEntrySync(folder, entry)
  } catch {
    // What can't be listed can't be indexed either.
  } finally {
    listing?.closeSync()
  }
}

function* searchPackages(folder: string): ScanSteps<string | undefined> {
  let level = [folder]
  for (let depth = 0; depth <= WRAPPER_DEPTH; depth++) {
    const subfolders: string[] = []
    for (const candidate of level) {
      const packages = packagesFolderOf(candidate)
      if (looksLikeModelFolder(packages)) return packages
      for (const entry of entriesOf(candidate))
        if (entry.isDirectory()) subfolders.push(join(candidate, entry.name))
      yield
    }
    level = subfolders
  }
  return undefined
}

/** The steps of `validateMetadataRootCandidate`. */
function* checkLayout(folder: string): ScanSteps<LayoutCheck> {
  let stats: Stats
  try {
    stats = lstatSync(folder)
  } catch {
    return refuse('not readable')
  }
  if (stats.isSymbolicLink()) return refuse('reparse point into a location we do not control')
  if (!stats.isDirectory()) return refuse('not a directory')

  let hasDescriptor = false
  let hasElement = false
  for (const { entry, folderName } of scanLayout(folder, 0)) {
    // In a folder that OneDrive manages, Windows reports files as links.
    if (!entry.isDirectory() && /\.xml$/i.test(entry.name)) {
      hasDescriptor ||= folderName === DESCRIPTOR
      hasElement ||= folderName.startsWith('Ax') || entry.name.startsWith('Ax')
      if (hasDescriptor && hasElement) return { ok: true }
    }
    yield
  }
  if (!hasDescriptor) return refuse('no <Model>/<Module>/Descriptor/*.xml model descriptor')
  return refuse('no Ax-prefixed XML metadata under any model folder')
}

function* scanLayout(folder: string, level: number): Generator<{ entry: FolderEntry; folderName: string }> {
  const folderName = basename(folder)
  const subfolders: string[] = []
  for (const entry of entriesOf(folder)) {
    yield { entry, folderName }
    if (level === SCAN_DEPTH || !entry.isDirectory() || entry.name === 'bin') continue
    // With the descriptor found first, the scan ends at a package's first element file.
    if (entry.name === DESCRIPTOR) subfolders.unshift(entry.name)
    else subfolders.push(entry.name)
  }
  for (const name of subfolders) yield* scanLayout(join(folder, name), level + 1)
}
