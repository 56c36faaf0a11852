import { renameSync } from 'node:fs'
import { lstat, mkdir, stat, writeFile } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { validateName } from '@tarn-forge/common/validate-name'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import type { ChangeFiles } from '../disk/change-files'
import { deletePermanently } from '../disk/delete-permanently'
import {
  isRealPathInside,
  pathEscapeError,
  relativeInside,
  relativeToMetadataRoot,
  resolveInside,
} from '../disk/inside'
import { retryRename } from '../disk/retry-if-locked'
import { readTextFile } from '../disk/text-file'
import { findDocumentPath } from '../files/document-path'
import type { FsEntry } from './channels'
import type { FileChanges, ReportFileChanges } from './report-file-changes'

interface FsOpsDeps {
  /** The folder that every path is relative to; null while there is none. */
  browseRoot(): string | null
  /** The metadata root; "" while there is none. */
  aotRoot(): string
  changeFiles: ChangeFiles
  trash(path: string): Promise<void>
  /** Takes paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  /** Rescans these packages for added, changed and removed files. */
  reindexPackages(packages: string[]): Promise<unknown>
  reportFileChanges: ReportFileChanges
  log(line: string): void
}

/** The explorer's file operations. Their errors carry a message for the user. */
interface FsOps {
  list(folder: string): Promise<{ entries: FsEntry[] }>
  readFile(file: string): Promise<{ content: string }>
  createFile(folder: string, name: string): Promise<unknown>
  createFolder(folder: string, name: string): Promise<unknown>
  rename(entry: string, newName: string): Promise<unknown>
  /** `trashed` when the entry went to the recycle bin. */
  remove(entry: string, permanent: boolean): Promise<{ trashed: boolean }>
  /** The absolute path of an entry, which need not exist. */
  locate(entry: string): Promise<string>
}

/** The size of the largest file that the page may read, in bytes. */
const READ_CAP = 10 * 1024 * 1024

const byName = new Intl.Collator().compare
const foldersFirst = (a: FsEntry, b: FsEntry) =>
  a.kind === b.kind ? byName(a.name, b.name) : a.kind === 'dir' ? -1 : 1

export function createFsOps(deps: FsOpsDeps): FsOps {
  function browseRoot(): string {
    const root = deps.browseRoot()
    if (!root) throw new Error('no workspace root')
    return root
  }

  /** Resolves a path to read or list. If it is a link, its target must be inside the root. */
  async function resolveFollowingLinks(relPath: string): Promise<string> {
    const root = browseRoot()
    const path = resolveInside(root, relPath)
    if (!(await isRealPathInside(root, path))) throw pathEscapeError(relPath)
    return path
  }

  /** Resolves a path to rename, remove or reveal. If it is a link, its target doesn't matter. */
  async function locate(relPath: string, errorIfRoot?: string): Promise<string> {
    const root = browseRoot()
    const path = resolveInside(root, relPath)
    const isRoot = relativeInside(root, path) === ''
    if (isRoot && errorIfRoot) throw new Error(errorIfRoot)
    if (!isRoot && !(await isRealPathInside(root, dirname(path)))) throw pathEscapeError(relPath)
    return path
  }

  async function publishChanges(changes: FileChanges, touched: string[], isStructural: boolean) {
    deps.reportFileChanges(changes)
    await reindex(touched, isStructural)
  }

  /** Starts re-indexing without waiting for it to finish. */
  async function reindex(touched: string[], isStructural: boolean) {
    const candidates = await Promise.all(touched.map((path) => relativeToMetadataRoot(deps.aotRoot(), path)))
    const relPaths = candidates.flatMap((relPath) => relPath || [])
    if (relPaths.length === 0) return
    const packages = relPaths.map((relPath) => relPath.split(sep)[0]!)
    const run = isStructural ? deps.reindexPackages(packages) : deps.reindexFiles(relPaths)
    run.catch((error) => deps.log(`re-index of ${relPaths.join(', ')} failed: ${messageOf(error)}`))
  }

  /** Returns the path under which editors and designers have the entry open, or what is in it. */
  async function documentPathOf(path: string) {
    const isLink = (await lstat(path)).isSymbolicLink()
    return isLink ? path : findDocumentPath(deps.aotRoot(), path)
  }

  return {
    async list(folder) {
      const path = await resolveFollowingLinks(folder)
      const entries = await listFolder(path).catch((error: unknown) => {
        throw isMissing(error) ? new Error(`the folder ${path} does not exist`, { cause: error }) : error
      })
      const visible = entries
        .filter(({ name }) => !name.startsWith('.'))
        .map((entry): FsEntry => ({ name: entry.name, kind: entry.isDirectory() ? 'dir' : 'file' }))
      return { entries: visible.sort(foldersFirst) }
    },

    async readFile(file) {
      const path = await resolveFollowingLinks(file)
      const found = await stat(path)
      if (!found.isFile()) throw new Error('not a file')
      if (found.size > READ_CAP) throw new Error('file too large to open here')
      return { content: await readTextFile(path) }
    },

    async createFile(folder, name) {
      checkName(name)
      const path = join(await resolveFollowingLinks(folder), name)
      await deps.changeFiles(() => writeFile(path, '', { flag: 'wx' }))
      deps.log(`explorer: created file ${path}`)
      await publishChanges({ changed: [path] }, [path], false)
    },

    async createFolder(folder, name) {
      checkName(name)
      const path = join(await resolveFollowingLinks(folder), name)
      await deps.changeFiles(() => mkdir(path))
      deps.log(`explorer: created folder ${path}`)
      await publishChanges({ changed: [path] }, [path], true)
    },

    async rename(entry, newName) {
      checkName(newName)
      const path = await locate(entry, 'cannot rename the root')
      const target = join(dirname(path), newName)
      const move = async () => {
        if (await isTaken(target, path)) throw new Error(`"${newName}" already exists`)
        const from = await documentPathOf(path)
        renameSync(path, target)
        deps.log(`explorer: renamed ${path} -> ${target}`)
        // A save that waits for the rename fails, and its page then has to know the new name.
        const renamed = { from, to: join(dirname(from), newName) }
        const changes = from === path ? { renamed } : { renamed, removed: [path], changed: [target] }
        await publishChanges(changes, [path, target], true)
      }
      await retryRename(path, () => deps.changeFiles(move))
    },

    async remove(entry, permanent) {
      const path = await locate(entry, 'cannot delete the root')
      if (permanent) {
        await deletePermanently(path, deps.changeFiles)
        deps.log(`explorer: permanently deleted ${path}`)
      } else {
        // The system may ask the user, so this is outside `changeFiles`.
        await deps.trash(path).catch((error) => {
          throw new Error(`recycle bin unavailable (${messageOf(error)})`, { cause: error })
        })
        deps.log(`explorer: moved to recycle bin: ${path}`)
      }
      await publishChanges({ removed: [path] }, [path], true)
      return { trashed: !permanent }
    },

    locate: (entry) => locate(entry),
  }
}

function checkName(name: string) {
  const refusal = validateName(name)
  if (refusal) throw new Error(refusal)
}

/** On Windows, a rename that only changes letter case finds the entry itself at the target; that is no conflict. */
async function isTaken(target: string, entry: string): Promise<boolean> {
  try {
    const existing = await lstat(target)
    const isOtherCase = target !== entry && target.toLowerCase() === entry.toLowerCase()
    return !isOtherCase || existing.ino !== (await lstat(entry)).ino
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}
