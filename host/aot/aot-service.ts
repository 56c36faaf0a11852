import { join } from 'node:path'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { shareNextRun } from '@tarn-forge/common/task-queue'
import type { ReindexStats } from '@tarn-forge/metadata-index/rows'
import type { HostContext } from '../host-context'
import { createWorkerClient, type WorkerThread } from '../workers/worker-client'
import type { ClosedIndex, IndexStats, IndexWorkerEvent, IndexWorkerMethods } from './index-protocol'
import { type MetadataRoot, SUPERSEDED } from './root-switch'
import { indexDbPath } from './roots'

/** The host's interface to the metadata index. All indexing and searching happens in a worker thread. */
export interface AotService {
  /**
   * Switches the index to another root. Resolves once the index is usable: loaded from its database, or tier 1 is
   * done. The remaining work continues in the background.
   */
  setAotRoot(target: MetadataRoot): Promise<IndexStats>
  /** "" before the first root. Work that began in another root gets that one. */
  getAotRoot(): string
  isReady(): boolean
  /** Why there is no index and none is being made; undefined otherwise. */
  failure(): string | undefined
  currentIndexDbPath(): string
  /** Reindexes these files (paths relative to the root) and notifies every window. */
  reindexFiles(relPaths: string[]): Promise<{ indexed: number; total: number }>
  /** Like `reindexFiles`, but only for files that differ from the index. The paths contain "/" on Windows too. */
  reindexChanged(relPaths: string[]): Promise<void>
  /**
   * Rescans the root for added, changed and removed files, and notifies every window if there are any. After a failure,
   * it indexes the root again, which may be a folder that was missing. Calls during a rescan share the next one.
   */
  reindexAot(): Promise<unknown>
  /** Like `reindexAot`, but only for these packages. */
  reindexPackages(packages: string[]): Promise<void>
  /**
   * Sends a request to the worker. Rejects with "index not ready" until the index is usable. Work that began in another
   * metadata root gets the response from that root's stored index.
   */
  aotIndexRequest<M extends keyof IndexWorkerMethods>(
    method: M,
    args?: IndexWorkerMethods[M]['args'],
  ): Promise<IndexWorkerMethods[M]['result']>
  /** Resolves when no background indexing is running. */
  whenBackgroundIdle(): Promise<void>
  stop(): Promise<void>
}

export interface AotServiceDeps extends Pick<HostContext, 'shell' | 'router' | 'status' | 'openContext'> {
  /** Notifies the language server, which reads the same database, that the index is complete. */
  notifyIndexReady(dbPath: string): void
  /** Receives the absolute paths of the files that a rescan has found to be deleted. */
  noteDeleted(paths: string[]): void
  startThread(): WorkerThread
}

/** A worker that crashes twice within this interval isn't restarted automatically, to avoid a crash loop. */
const RECOVERY_INTERVAL_MS = 60_000
/** Counting reads much of a large index, so it waits until a series of changes is over. */
const COUNT_DELAY_MS = 1000
/** Other programs can change many files at once. Searches wait for the current batch only. */
const UPDATE_BATCH_FILES = 5
/** How many unreadable paths a log line lists. */
const UNREADABLE_SHOWN = 5

export function createAotService({
  shell,
  router,
  status,
  openContext,
  notifyIndexReady,
  noteDeleted,
  startThread,
}: AotServiceDeps): AotService {
  const worker = createWorkerClient<IndexWorkerMethods, IndexWorkerEvent>({
    name: 'index worker',
    startThread,
    onEvent,
    onFailure,
  })
  let target: MetadataRoot = { root: '', configId: null }
  let ready = false
  let failure: string | undefined
  let loggedTier: number | null = null
  let backgroundActive = false
  /** Whether the worker's background work has failed and not resumed yet. */
  let backgroundStopped = false
  let lastRecovery = Number.NEGATIVE_INFINITY
  const idleWaiters: (() => void)[] = []
  /** The files for the next update of the index, which starts after the current one. */
  const changedPaths = new Set<string>()
  const updateIndex = shareNextRun(indexChangedPaths)
  /** The packages for the next rescan, which starts after the current one. */
  const changedPackages = new Set<string>()
  const rescanChanged = shareNextRun(rescanChangedPackages)

  const dbPath = () => indexDbPath(shell.localDataFolder, target)
  const log = (line: string) => status.logLine('aot', line)
  const print = (line: string) => console.log(`[aot] ${line}`)
  const pushIndexed = (notice: { tierComplete?: number; converged?: boolean } = {}) =>
    router.broadcast('aot:indexed', { background: true, ...notice })
  const countAgain = createDebounce(() => {
    const counted = target
    worker.request('counts').then(
      (counts) => {
        if (ready && target === counted && !backgroundActive) status.aotCountsChanged(counts)
      },
      () => {
        // The next indexing run reports the counts.
      },
    )
  }, COUNT_DELAY_MS)
  const filesChanged = () => {
    pushIndexed()
    countAgain.schedule()
  }

  function followRescan({ reindexed, removed }: ReindexStats) {
    if (reindexed > 0 || removed.length > 0) filesChanged()
    if (removed.length > 0) noteDeleted(removed.map((path) => join(target.root, path)))
  }

  function backgroundEnded() {
    status.aotProgressDone()
    backgroundActive = false
    for (const release of idleWaiters.splice(0)) release()
  }

  function backgroundResumed() {
    backgroundStopped = false
    backgroundActive = true
    loggedTier = null
    status.aotIndexResumed()
    pushIndexed()
  }

  function onEvent(event: IndexWorkerEvent) {
    // Any other event shows that the background work is running again.
    if (backgroundStopped && event.type !== 'reindex-error') backgroundResumed()
    switch (event.type) {
      case 'progress':
        if (event.tier === undefined) {
          print(`indexing... ${event.files} files`)
          // A rescan during the first index must not replace the progress of the tier.
          if (loggedTier === null) status.aotProgress(event.files)
          return
        }
        if (event.tier !== loggedTier) {
          loggedTier = event.tier
          log(`tier ${event.tier}/4: ${event.label}`)
          print(`indexing tier ${event.tier}/4: ${event.label}`)
        }
        return status.aotTierProgress(event)
      case 'index-tier-complete': {
        if (!ready) return // The event belongs to the previous root.
        const { tier, elements, methods, converged, totalDurationMs } = event
        const counts = `${elements} elements, ${methods} methods`
        loggedTier = null
        log(`tiered index complete (tier ${tier}): ${counts}`)
        print(
          `tiered index complete (tier ${tier}, converged=${converged}): ${counts} in ${totalDurationMs}ms`,
        )
        logUnreadable(event.unreadable)
        status.aotIndexCompleted({ elements, methods, cached: false })
        backgroundEnded()
        pushIndexed({ tierComplete: tier, converged })
        if (converged) notifyIndexReady(dbPath())
        return
      }
      case 'index-persisted': {
        const line = `index persisted to ${event.dbPath} (${event.megabytes} MB)`
        log(line)
        return print(line)
      }
      case 'index-resumed':
        log(`resuming interrupted index (${event.files} files already recorded)`)
        return print(
          `resuming interrupted index: ${event.files} files already recorded (db: ${event.dbPath})`,
        )
      case 'reindexed': {
        if (!ready) return
        const { reindexed, removed, skipped, mismatchSamples } = event
        const line = `background reindex converged: +${reindexed}/-${removed.length}`
        log(`${line}, ${skipped} skipped`)
        print(`${line} changed, ${skipped} skipped (unchanged)`)
        if (mismatchSamples.length > 0) print(`change-detection samples: ${JSON.stringify(mismatchSamples)}`)
        logUnreadable(event.unreadable)
        followRescan(event)
        return backgroundEnded()
      }
      case 'reindex-error':
        log(`error: ${event.error}`)
        console.error(`[aot] ${event.error}`)
        if (event.stopped && ready) {
          backgroundStopped = true
          status.aotIndexStopped(event.error)
          pushIndexed()
        }
        return backgroundEnded()
    }
  }

  function onFailure(error: Error) {
    const reason = `index worker failed: ${error.message}`
    console.error('[aot] worker error', error)
    log(`error: ${reason}`)
    backgroundEnded()
    // A root switch in progress retries on its own.
    if (!ready) return
    fail(reason)
    if (performance.now() - lastRecovery < RECOVERY_INTERVAL_MS) return
    lastRecovery = performance.now()
    tryAgain().catch(() => {
      // `setAotRoot` has already logged and reported the failure.
    })
  }

  function fail(reason: string) {
    ready = false
    failure = reason
    status.aotIndexFailed(reason)
    pushIndexed()
  }

  function logUnreadable(unreadable: string[] = []) {
    if (unreadable.length === 0) return
    const more = unreadable.length - UNREADABLE_SHOWN
    const shown = unreadable.slice(0, UNREADABLE_SHOWN).join('; ')
    log(`not indexed, since unreadable: ${shown}${more > 0 ? ` and ${more} more` : ''}`)
  }

  async function index(forceFull: boolean): Promise<IndexStats> {
    return worker.request('index', { root: target.root, dbPath: dbPath(), forceFull })
  }

  /** Indexes the present root again, after a failure. */
  async function tryAgain() {
    const stats = await service.setAotRoot({ ...target })
    notifyIndexReady(dbPath())
    return stats
  }

  async function indexChangedPaths() {
    const paths = [...changedPaths]
    changedPaths.clear()
    let changed = 0
    while (paths.length > 0 && ready) {
      const batch = paths.splice(0, UPDATE_BATCH_FILES)
      changed += (await worker.request('indexFiles', { paths: batch, onlyChanged: true })).total
    }
    if (changed > 0) filesChanged()
  }

  async function rescanChangedPackages() {
    const packages = [...changedPackages]
    changedPackages.clear()
    if (ready && packages.length > 0) await rescan(packages)
  }

  async function rescan(packages?: string[]) {
    const scanned = target
    try {
      const stats = await worker.request('reindex', { packages })
      followRescan(stats)
      return stats
    } catch (error) {
      // Another root ends the rescan. This one is scanned when it is opened again.
      if (target === scanned) throw error
      return undefined
    } finally {
      if (!backgroundActive) status.aotProgressDone()
    }
  }

  /** Returns the index that the present work needs if it began in a root that is no longer open. */
  function findClosedIndex(): ClosedIndex | undefined {
    const { current, follow } = openContext
    const { root, configId } = current().metadata
    if (root === follow(current).metadata.root) return undefined
    return { root, dbPath: indexDbPath(shell.localDataFolder, { root, configId }) }
  }

  const service: AotService = {
    async setAotRoot(newTarget) {
      worker.abandon('index', SUPERSEDED)
      target = newTarget
      ready = false
      changedPaths.clear()
      changedPackages.clear()
      failure = undefined
      backgroundStopped = false
      loggedTier = null
      status.aotIndexingStarted(target.root)
      const stats = await index(false)
        .catch((error: unknown) => {
          if (target !== newTarget) throw new Error(SUPERSEDED, { cause: error })
          console.error(`[aot] cache attach failed: ${messageOf(error)} — forcing full re-index`)
          return index(true)
        })
        .catch((error: unknown) => {
          if (target === newTarget) {
            log(`error: ${messageOf(error)}`)
            fail(messageOf(error))
          }
          throw error
        })
      if (target !== newTarget) throw new Error(SUPERSEDED)
      ready = true
      failure = undefined
      // The scan may have passed what other programs have changed meanwhile.
      void Promise.all([updateIndex(), rescanChanged()]).catch(reportUnexpected)
      status.aotIndexCompleted(stats)
      if (stats.cached || stats.partial) backgroundActive = true
      router.broadcast('aot:indexed', stats)
      print(describe(stats, target.root))
      logUnreadable(stats.unreadable)
      return stats
    },
    getAotRoot: () => findClosedIndex()?.root ?? target.root,
    isReady: () => findClosedIndex() !== undefined || ready,
    failure: () => failure,
    currentIndexDbPath: dbPath,
    async reindexFiles(relPaths) {
      // That index is brought up to date when its root is opened again.
      if (findClosedIndex()) return { indexed: 0, total: 0 }
      const result = await worker.request('indexFiles', { paths: relPaths })
      filesChanged()
      return result
    },
    async reindexChanged(relPaths) {
      for (const path of relPaths) changedPaths.add(path)
      if (ready) return updateIndex()
    },
    reindexAot: shareNextRun<unknown>(() => (failure === undefined ? rescan() : tryAgain())),
    async reindexPackages(packages) {
      for (const name of packages) changedPackages.add(name)
      if (ready) return rescanChanged()
    },
    async aotIndexRequest(method, args) {
      const closedIndex = findClosedIndex()
      if (!closedIndex && !ready) throw new Error('index not ready')
      return worker.request(method, closedIndex ? { ...args, closedIndex } : args)
    },
    whenBackgroundIdle() {
      return backgroundActive ? new Promise((resolve) => idleWaiters.push(resolve)) : Promise.resolve()
    },
    async stop() {
      ready = false
      countAgain.cancel()
      await worker.stop()
    },
  }
  return service
}

function describe(
  { cached, partial, resumed, elements, methods, files, durationMs, dbPath }: IndexStats,
  root: string,
) {
  if (cached) return `loaded ${elements} elements from cache in ${durationMs}ms (db: ${dbPath})`
  if (partial) {
    const continued = resumed ? ' (resumed)' : ''
    return `tier 1 ready${continued}: ${elements} elements (${files} files) from ${root} in ${durationMs}ms — tiers 2-4 continuing in background`
  }
  const continued = resumed ? ', resumed from interrupted state' : ''
  return `indexed ${elements} elements (${methods} methods) from ${root} in ${durationMs}ms (worker thread${continued})`
}
