import { existsSync, statSync } from 'node:fs'
import { basename, join, relative, resolve, sep } from 'node:path'
import { compareProjectNames } from '@tarn-forge/common/project-rules'
import { type FolderEntry, listFolder } from '@tarn-forge/metadata-index/list-folder'
import { isInside } from '../disk/inside'

const PROJECT_SUFFIX = /\.rnrproj$/i
const SKIPPED_FOLDER = /^(\.|(bin|node_modules)$)/i

export const NO_WORKSPACE = 'no workspace folder is open'

/** Visual Studio creates `Projects/<solution>/<project>/<project>.rnrproj` in a repository. */
const MAX_DEPTH = 3
/** Bounds the search below the direct subfolders, in a workspace that holds more than projects. */
const MAX_DEEPER_FOLDERS = 1000
/** How many folders of each direct subfolder are listed before it is the next one's turn. */
const FOLDERS_PER_TURN = 20

interface Folder {
  path: string
  /** 0 for the workspace folder. */
  depth: number
}

interface FoundProjects {
  /** Sorted absolute paths. */
  files: string[]
  /** Whether the workspace has too many folders to search them all. */
  isCutOff: boolean
}

/** Finds the project files in the workspace folder and up to three folders below it. */
export async function scanProjectFiles(root: string): Promise<FoundProjects> {
  const files: string[] = []
  /** Returns the subfolders to search next. */
  async function search({ path, depth }: Folder): Promise<Folder[]> {
    const entries = await listOrEmpty(path)
    files.push(...projectFilesAmong(path, entries))
    if (depth === MAX_DEPTH || (depth > 0 && holdsMetadata(entries))) return []
    return subfoldersAmong(path, entries).map((subfolder) => ({ path: subfolder, depth: depth + 1 }))
  }
  const searchAll = async (folders: Folder[]) => (await Promise.all(folders.map(search))).flat()

  const topFolders = await search({ path: root, depth: 0 })
  // They share the limit, so that one with thousands of subfolders doesn't hide the projects in the others.
  let branches = await Promise.all(topFolders.map(search))
  let remaining = MAX_DEEPER_FOLDERS
  for (;;) {
    branches = branches.filter((folders) => folders.length > 0)
    if (branches.length === 0 || remaining === 0) break
    const turn = Math.max(1, Math.min(FOLDERS_PER_TURN, Math.floor(remaining / branches.length)))
    branches = await Promise.all(
      branches.map(async (folders) => {
        const next = folders.slice(0, Math.min(turn, remaining))
        remaining -= next.length
        return [...folders.slice(next.length), ...(await searchAll(next))]
      }),
    )
  }
  return { files: files.sort(compareProjectNames), isCutOff: branches.length > 0 }
}

export function isProjectFile(path: string): boolean {
  return PROJECT_SUFFIX.test(path)
}

export function projectNameOfFile(path: string): string {
  return basename(path).replace(PROJECT_SUFFIX, '')
}

/** Returns the path relative to the workspace folder, with "/" on every platform. */
export function relativeProjectPath(root: string, absPath: string): string {
  return relative(root, absPath).replaceAll(sep, '/')
}

/** Returns the absolute path, or null if `relPath` is blank, has a ".." segment or is outside the root. */
export function resolveProjectPath(root: string, relPath: string): string | null {
  if (!relPath.trim() || relPath.split(/[\\/]/).includes('..')) return null
  const absPath = resolve(root, relPath)
  return isInside(root, absPath) ? absPath : null
}

/** Like `resolveProjectPath`, but also returns null if there is no such file. */
export function findProjectFile(root: string, relPath: string): string | null {
  const absPath = resolveProjectPath(root, relPath)
  return absPath !== null && isFile(absPath) ? absPath : null
}

export function isFile(path: string): boolean {
  return existsSync(path) && statSync(path).isFile()
}

/** Whether these are the entries of a package or a model, whose folders can have thousands of files. */
function holdsMetadata(entries: FolderEntry[]): boolean {
  return entries.some(({ name }) => /^(Descriptor|Ax[A-Z]\w*)$/.test(name))
}

function subfoldersAmong(folder: string, entries: FolderEntry[]): string[] {
  return entries
    .filter((entry) => (entry.isDirectory() || entry.isSymbolicLink()) && !SKIPPED_FOLDER.test(entry.name))
    .map(({ name }) => join(folder, name))
}

function projectFilesAmong(folder: string, entries: FolderEntry[]): string[] {
  return entries
    .filter((entry) => !entry.isDirectory() && isProjectFile(entry.name))
    .map(({ name }) => join(folder, name))
}

/** One unreadable folder, or a link to a file, must not hide the projects in the others. */
function listOrEmpty(folder: string): Promise<FolderEntry[]> {
  return listFolder(folder).catch(() => [])
}
