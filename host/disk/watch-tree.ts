import type { FSWatcher } from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { isInside } from './inside'
import { watchFolder } from './watch-folder'

export interface DiskChange {
  path: string
  /** A folder is reported when it was created or renamed, with everything in it. */
  kind: 'file' | 'folder' | 'removed'
}

interface TreeWatchOptions {
  /** Whether files and folders of this name belong to the tree. Others are not reported, nor is anything in them. */
  includes(name: string): boolean
  /** Receives undefined if the system has lost track (`isLost`), or if too much has changed for a list. */
  onChanged(changes: DiskChange[] | undefined, isLost: boolean): void
  /**
   * Called once all folders are watched, and again if the root has been replaced. Changes before that may have gone
   * unreported. `isNew` is true if the root was missing or is not the same folder as before.
   */
  onReady?(isNew: boolean): void
}

/** Changes are reported once they pause, but not later than `max` after the first. */
const DELAY_MS = { quiet: 200, max: 1000 }
/** For changes that can't be listed. They need an expensive rescan, so a branch switch or compile should be over. */
const FLOOD_DELAY_MS = { quiet: 2000, max: 120_000 }
/** A branch switch changes thousands of files; a rescan is then cheaper than a list. */
const MAX_PATHS = 500
/** Linux has no recursive watches, so every folder is watched on its own. */
const IS_RECURSIVE = process.platform === 'win32' || process.platform === 'darwin'
/** Spares a look at each file when thousands are written at once. */
const FILE_NAME = /\.(xml|txt|tmp)$/i
/** How often a deleted root is looked for. */
const ROOT_RETRY_MS = 2000
/** A watch that fails sooner after its start would only fail again. */
const MIN_WATCH_MS = 60_000
/** Packages and models, the levels at which developers link folders of their repositories into the metadata. */
const LINK_DEPTH = 2

interface WatchedTree {
  /** Whether the root, or a folder that is linked into the tree, is in the folder. */
  startsIn(folder: string): boolean
  pause(): void
  /** Has an effect once it was called as often as `pause`. */
  resume(): void
}

interface WatchedFolder {
  /** Undefined if a watch above covers the folder, or if the system refuses one. */
  watcher: FSWatcher | undefined
  isTop: boolean
}

const watchedTrees = new Set<WatchedTree>()

/**
 * Pauses the watches in a folder. While there is one in a subfolder, Windows refuses to rename the folder.
 * `retryRename` calls this for the folder that it renames.
 */
export async function withoutWatches<T>(folder: string, work: () => T | Promise<T>): Promise<T> {
  // If the folder is itself a link, only the link is renamed.
  const parent = await realpath(dirname(folder)).catch(() => dirname(folder))
  const real = join(parent, basename(folder))
  const paused = [...watchedTrees].filter((tree) => tree.startsIn(folder) || tree.startsIn(real))
  for (const tree of paused) tree.pause()
  try {
    return await work()
  } finally {
    for (const tree of paused) tree.resume()
  }
}

/**
 * Watches everything below a folder, linked folders included, until the returned function is called. It doesn't keep
 * the process alive. Where the system refuses to watch, changes go unreported.
 */
export function watchTree(root: string, { includes, onChanged, onReady }: TreeWatchOptions): () => void {
  /** By real path, so that a link can't lead in circles. */
  const watchers = new Map<string, WatchedFolder>()
  let isEnded = false
  let pauses = 0
  let refused = 0
  let rootId: string | undefined
  let isReopening = false
  const changes = collectChanges(onChanged)
  const tree: WatchedTree = {
    startsIn: (folder) =>
      isInside(folder, root, true) ||
      [...watchers].some(([real, { isTop }]) => isTop && isInside(folder, real, true)),
    pause() {
      pauses++
      forget('')
    },
    resume() {
      pauses--
      void openRootWhenThere().catch(reportUnexpected)
    },
  }
  watchedTrees.add(tree)
  // A drive may be locked or connected later.
  void openRootWhenThere().catch(reportUnexpected)

  return () => {
    isEnded = true
    watchedTrees.delete(tree)
    changes.cancel()
    forget('')
  }

  function isClosed() {
    return isEnded || pauses > 0
  }

  async function openRoot(wasMissing: boolean) {
    const previousId = rootId
    rootId = await folderId(root)
    const isNew = wasMissing || (previousId !== undefined && previousId !== rootId)
    await addFolder(root, 0, true)
    if (refused > 0) console.warn(`changes in ${refused} folders below ${root} will not be noticed`)
    if (watchers.size > 0) onReady?.(isNew)
  }

  /** Deleting the root ends its watches. A new download may replace it, or a drive may be mounted again. */
  async function reopenReplacedRoot() {
    if (isReopening) return
    isReopening = true
    if ((await folderId(root)) !== rootId) {
      forget('')
      await openRootWhenThere()
    }
    isReopening = false
  }

  async function openRootWhenThere() {
    let wasMissing = false
    while (!isClosed() && !(await folderId(root))) {
      wasMissing = true
      await delay(ROOT_RETRY_MS, undefined, { ref: false })
    }
    if (!isClosed()) await openRoot(wasMissing)
  }

  async function addFolder(folder: string, depth: number, isTop: boolean): Promise<void> {
    const real = await realFolder(folder)
    if (isClosed() || real === undefined || watchers.has(real)) return
    watchers.set(real, { isTop, watcher: isTop || !IS_RECURSIVE ? open(folder, real, depth) : undefined })
    if (IS_RECURSIVE && depth >= LINK_DEPTH) return
    for (const entry of await listFolder(folder).catch(() => [])) {
      if (isClosed()) return
      const isLink = entry.isSymbolicLink()
      if ((entry.isDirectory() || isLink) && includes(entry.name))
        await addFolder(join(folder, entry.name), depth + 1, isLink)
    }
  }

  async function addEntry(path: string, depth: number) {
    const entry = await lstat(path).catch(() => undefined)
    if (entry) await addFolder(path, depth, entry.isSymbolicLink())
  }

  function open(folder: string, real: string, depth: number): FSWatcher | undefined {
    try {
      const onEvent = (event: string, name: string | null) => {
        if (name === null) return changes.lost()
        const names = name.split(sep)
        if (!names.every(includes)) return changes.continueFlood()
        changes.add(join(folder, name), event === 'rename')
        // Linux reports the deletion of a watched folder under the folder's own name.
        if (folder === root && name === basename(real)) void reopenReplacedRoot().catch(reportUnexpected)
        const entryDepth = depth + names.length
        const mayNeedWatch = !IS_RECURSIVE || entryDepth <= LINK_DEPTH
        if (event === 'rename' && mayNeedWatch && !FILE_NAME.test(name)) {
          // A folder or link may have been removed, added or replaced.
          forget(join(real, name))
          void addEntry(join(folder, name), entryDepth).catch(reportUnexpected)
        }
      }
      const watcher = watchFolder(folder, onEvent, { recursive: IS_RECURSIVE })
      const startedAt = performance.now()
      // The folder may be deleted while it is watched, or the connection to a network drive is lost, as in sleep mode.
      watcher.on('error', () => {
        forget(real)
        // An id that no folder has, so that the root counts as replaced.
        if (performance.now() - startedAt >= MIN_WATCH_MS) rootId = ''
        void reopenReplacedRoot().catch(reportUnexpected)
      })
      return watcher
    } catch (error) {
      if (refused++ === 0) console.warn(`cannot watch ${folder}: ${messageOf(error)}`)
      return undefined
    }
  }

  function forget(folder: string) {
    if (folder !== '' && !watchers.has(folder)) return
    for (const [real, { watcher }] of watchers) {
      if (folder !== '' && real !== folder && !real.startsWith(folder + sep)) continue
      watcher?.close()
      watchers.delete(real)
    }
  }
}

/** Undefined for a file and for a folder that is gone. */
async function realFolder(path: string): Promise<string | undefined> {
  try {
    return (await stat(path)).isDirectory() ? await realpath(path) : undefined
  } catch {
    return undefined
  }
}

/** Differs between two folders that have had the same path. Undefined if there is none. */
async function folderId(path: string): Promise<string | undefined> {
  const stats = await stat(path).catch(() => undefined)
  return stats && `${stats.dev}:${stats.ino}:${stats.birthtimeMs}`
}

function collectChanges(report: TreeWatchOptions['onChanged']) {
  /** Each path with whether it was created, removed or renamed. */
  let paths = new Map<string, boolean>()
  let isLost = false
  let firstAt = 0
  let timer: NodeJS.Timeout | undefined

  const isFlood = () => isLost || paths.size > MAX_PATHS

  function schedule() {
    const now = performance.now()
    if (!timer) firstAt = now
    clearTimeout(timer)
    const { quiet, max } = isFlood() ? FLOOD_DELAY_MS : DELAY_MS
    const delayMs = Math.min(quiet, Math.max(0, firstAt + max - now))
    timer = setTimeout(() => void flush().catch(reportUnexpected), delayMs)
    timer.unref()
  }

  async function flush() {
    timer = undefined
    const found = isFlood() ? undefined : [...paths]
    const wasLost = isLost
    paths = new Map()
    isLost = false
    if (!found) return report(undefined, wasLost)
    const changes = await Promise.all(found.map(([path, isRename]) => describe(path, isRename)))
    const known = changes.filter((change) => change !== undefined)
    if (known.length > 0) report(known, false)
  }

  return {
    add(path: string, isRename: boolean) {
      if (paths.size <= MAX_PATHS) paths.set(path, isRename || paths.get(path) === true)
      schedule()
    },
    lost() {
      isLost = true
      schedule()
    },
    /** Something else has changed that isn't reported. */
    continueFlood() {
      if (isFlood()) schedule()
    },
    cancel: () => clearTimeout(timer),
  }
}

async function describe(path: string, isRename: boolean): Promise<DiskChange | undefined> {
  const entry = await stat(path).catch(() => undefined)
  if (!entry) return { path, kind: 'removed' }
  if (!entry.isDirectory()) return { path, kind: 'file' }
  // Windows also reports a folder when something in it has changed.
  return isRename ? { path, kind: 'folder' } : undefined
}
