import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import { onCreated } from '../disk/create-files'
import { relativeInside, resolveLinks } from '../disk/inside'
import { createStateFile } from '../disk/state-file'
import { isModelFolder, readModelFolders, type SourceTimes } from './package-sources'

/**
 * Remembers when sources were deleted. After a build by another program, nothing else shows that a package's compiled
 * output still has them.
 */
export interface DeletedSources {
  /** Takes absolute paths of files and folders. Those that exist are ignored. `at` is now unless given. */
  note(paths: readonly string[], at?: number): Promise<void>
  /**
   * Returns what the package has lost after that time, without the sources that were also created after it. "*.xml"
   * stands for the files of a deleted folder.
   */
  listSince(time: number, packageFolder: string): Promise<SourceTimes>
}

/** The oldest ones are forgotten. A branch switch can delete thousands of files. */
const MAX_PATHS = 50_000
/** The host does other work after each group of them. */
const GROUP_SIZE = 1000
/** A deleted folder can only be recognised by its name. */
const SOURCE = /\.(xml|txt)$/i
const FOLDER = /[\\/][^\\/.]+$/

export function createDeletedSources(path: string): DeletedSources {
  const file = createStateFile(path)
  const enqueue = createTaskQueue()
  /** When each path was deleted, with the oldest first. Links in the paths are resolved. */
  let times = new Map<string, number>()
  /** False until the file was found and read: it may be locked or missing only for a moment. */
  let isLoaded = false
  /** When the new sources of this run were created. A path that had been deleted before isn't new. */
  const creationTimes = new Map<string, number>()
  onCreated((paths) => {
    const at = Date.now()
    void enqueue(async () => {
      for (const path of await Promise.all(paths.map(resolveLinks)))
        if (!load().has(path)) creationTimes.set(path, at)
    }).catch(reportUnexpected)
  })

  function load() {
    if (isLoaded) return times
    const content = file.read()
    isLoaded = content.kind === 'loaded'
    const stored = content.kind === 'loaded' ? Object.entries(fieldsOf(content.value)) : []
    const isTime = (entry: [string, unknown]): entry is [string, number] => typeof entry[1] === 'number'
    times = new Map([...stored.filter(isTime), ...times])
    return times
  }

  return {
    note: (paths, at = Date.now()) =>
      enqueue(async () => {
        const deleted: string[] = []
        for (const [index, path] of paths.entries()) {
          if (index % GROUP_SIZE === GROUP_SIZE - 1) await setImmediate()
          if ((SOURCE.test(path) || FOLDER.test(path)) && !existsSync(path)) deleted.push(path)
        }
        if (deleted.length === 0) return
        const known = load()
        // Thousands of files can be deleted from the same folder.
        const folders = new Map<string, { real: string; changedAt: number }>()
        for (const path of deleted) {
          const name = dirname(path)
          const folder = folders.get(name) ?? (await findFolder(name))
          folders.set(name, folder)
          const real = join(folder.real, basename(path))
          known.delete(real)
          known.set(real, Math.min(at, folder.changedAt))
        }
        for (const path of known.keys()) {
          if (known.size <= MAX_PATHS) break
          known.delete(path)
        }
        await file.write(Object.fromEntries(known))
      }),

    listSince: (time, packageFolder) =>
      enqueue(async () => {
        const sources: SourceTimes = new Map()
        const deleted = [...load()].filter(
          ([path, deletedAt]) => deletedAt > time && !((creationTimes.get(path) ?? 0) > time),
        )
        if (deleted.length === 0) return sources
        const models = await readModelFolders(packageFolder)
        const folders = [...models, ['', await resolveLinks(packageFolder)] as const]
        for (const [path, deletedAt] of deleted) {
          for (const [model, folder] of folders) {
            const relative = relativeInside(folder, path)
            if (!relative) continue
            const source = join(model, relative).replaceAll(sep, '/')
            if (!isModelFolder(source.split('/')[0]!)) continue
            if (SOURCE.test(path)) sources.set(source, deletedAt)
            else if (!existsSync(path)) sources.set(`${source}/*.xml`, deletedAt)
          }
        }
        return sources
      }),
  }
}

/**
 * Returns the folder behind links, and when it last lost or gained a file. A deletion can be noticed seconds later, and
 * another program can have built the package meanwhile.
 */
async function findFolder(path: string) {
  const real = await resolveLinks(path)
  return { real, changedAt: await latestChange(real) }
}

/** A deleted folder has changed the one that it was in. */
async function latestChange(folder: string): Promise<number> {
  const stats = await stat(folder).catch(() => undefined)
  if (stats) return stats.mtimeMs
  const parent = dirname(folder)
  return parent === folder ? Infinity : latestChange(parent)
}
