import { renameSync } from 'node:fs'
import { lstat, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { validateName } from '@tarn-forge/common/validate-name'
import {
  isRealPathInside,
  pathEscapeError,
  relativeInside,
  relativeToMetadataRoot,
  resolveInside,
} from '../disk/inside'
import { retryIfLocked } from '../disk/retry-if-locked'
import { readTextFile } from '../disk/text-file'
import type { FolderChange, FsEntry } from './channels'

interface FsOpsDeps {
  /** The folder that every path is relative to; null while there is none. */
  browseRoot(): string | null
  /** The metadata root; "" while there is none. */
  aotRoot(): string
  trash(path: string): Promise<void>
  /** Takes paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  /** Looks for every change under the metadata root. */
  reindexAll(): Promise<unknown>
  /** Told of every changed folder, relative to the browse root. */
  onChanged(change: FolderChange): void
  log(line: string): void
}

/** What the explorer does with files. Every operation fails with a text for the user. */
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

/** The largest file that is read for the page. */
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

  /** For what is read or entered: a link counts as what it leads to. */
  async function open(relPath: string): Promise<string> {
    const root = browseRoot()
    const path = resolveInside(root, relPath)
    if (!(await isRealPathInside(root, path))) throw pathEscapeError(relPath)
    return path
  }

  /** For what is renamed, removed or shown: a link is an entry of its own. */
  async function locate(relPath: string, rootRefusal?: string) {
    const root = browseRoot()
    const path = resolveInside(root, relPath)
    const isRoot = relativeInside(root, path) === ''
    if (isRoot && rootRefusal) throw new Error(rootRefusal)
    if (!isRoot && !(await isRealPathInside(root, dirname(path)))) throw pathEscapeError(relPath)
    return { path, parent: (relativeInside(root, dirname(path)) ?? '').replaceAll(sep, '/') }
  }

  async function finish(change: FolderChange, touched: string[], isStructural: boolean) {
    await reindex(touched, isStructural)
    deps.onChanged(change)
  }

  /** Only starts it. */
  async function reindex(touched: string[], isStructural: boolean) {
    const ways = await Promise.all(touched.map((path) => relativeToMetadataRoot(deps.aotRoot(), path)))
    const relPaths = ways.flatMap((way) => way || [])
    if (relPaths.length === 0) return
    const run = isStructural ? deps.reindexAll() : deps.reindexFiles(relPaths)
    run.catch((error) => deps.log(`re-index of ${relPaths.join(', ')} failed: ${messageOf(error)}`))
  }

  return {
    async list(folder) {
      const entries = await readdir(await open(folder), { withFileTypes: true })
      const shown = entries
        .filter(({ name }) => !name.startsWith('.'))
        .map((entry): FsEntry => ({ name: entry.name, kind: entry.isDirectory() ? 'dir' : 'file' }))
      return { entries: shown.sort(foldersFirst) }
    },

    async readFile(file) {
      const path = await open(file)
      const found = await stat(path)
      if (!found.isFile()) throw new Error('not a file')
      if (found.size > READ_CAP) throw new Error('file too large to open here')
      return { content: await readTextFile(path) }
    },

    async createFile(folder, name) {
      checkName(name)
      const path = join(await open(folder), name)
      await writeFile(path, '', { flag: 'wx' })
      deps.log(`explorer: created file ${path}`)
      await finish({ parent: folder }, [path], false)
    },

    async createFolder(folder, name) {
      checkName(name)
      const path = join(await open(folder), name)
      await mkdir(path)
      deps.log(`explorer: created folder ${path}`)
      await finish({ parent: folder }, [path], true)
    },

    async rename(entry, newName) {
      checkName(newName)
      const { path, parent } = await locate(entry, 'cannot rename the root')
      const target = join(dirname(path), newName)
      if (await isTaken(target, path)) throw new Error(`"${newName}" already exists`)
      retryIfLocked(() => renameSync(path, target))
      deps.log(`explorer: renamed ${path} -> ${target}`)
      await finish({ parent, renamed: { from: path, to: target } }, [path, target], true)
    },

    async remove(entry, permanent) {
      const { path, parent } = await locate(entry, 'cannot delete the root')
      if (permanent) {
        await rm(path, { recursive: true, force: true, maxRetries: 5 })
        deps.log(`explorer: permanently deleted ${path}`)
      } else {
        await deps.trash(path).catch((error) => {
          throw new Error(`recycle bin unavailable (${messageOf(error)})`, { cause: error })
        })
        deps.log(`explorer: moved to recycle bin: ${path}`)
      }
      await finish({ parent, removed: basename(path) }, [path], true)
      return { trashed: !permanent }
    },

    locate: async (entry) => (await locate(entry)).path,
  }
}

function checkName(name: string) {
  const refusal = validateName(name)
  if (refusal) throw new Error(refusal)
}

/** An entry that gets its own name in another letter case finds itself there in Windows. */
async function isTaken(target: string, entry: string): Promise<boolean> {
  try {
    const there = await lstat(target)
    const isOtherCase = target !== entry && target.toLowerCase() === entry.toLowerCase()
    return !isOtherCase || there.ino !== (await lstat(entry)).ino
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}
