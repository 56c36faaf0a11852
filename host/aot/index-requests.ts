import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removePathSync } from '@tarn-forge/common/remove-path'
import {
  BATCH_MS,
  checkpointWal,
  discoverTests,
  findElements,
  findElementUses,
  findEventHandlers,
  findMemberUses,
  findMethods,
  INDEX_SCHEMA_VERSION,
  IndexCancelledError,
  type IndexHandle,
  indexFiles,
  indexFolderTiered,
  indexSize,
  isUpToDate,
  listElementDelegates,
  listElements,
  listModelReferences,
  listModels,
  listModelTypes,
  lookupElements,
  openEmptyIndex,
  openIndex,
  openIndexForReading,
  readFingerprint,
  reindexChangedAsync,
  removeUnusedIndexes,
  type StartSourceThread,
  searchMetadata,
  searchSources,
  suggestNames,
  type TieredIndexOptions,
  UnfinishedSearchError,
  type WritableIndex,
  writeFingerprint,
} from '@tarn-forge/metadata-index'
import type { WorkerRequest } from '../workers/worker-messages'
import { watchFreeSpace } from './free-space'
import type {
  ClosedIndex,
  IndexCounts,
  IndexRunRequest,
  IndexStats,
  IndexWorkerMessage,
  IndexWorkerMethods,
} from './index-protocol'

interface IndexRequestsDeps {
  post: (message: IndexWorkerMessage) => void
  /** Ends the thread. */
  end: () => void
  /** Without it, this thread also indexes the source code. */
  startSourceThread?: StartSourceThread
  removeFile?: (path: string) => void
}

/** A root with at least this many files gets its reply after tier 1. */
const EARLY_REPLY_MIN_FILES = 5000
/** Files between two progress events of a sweep. */
const SWEEP_PROGRESS_FILES = 2000
/** A requested sweep reports its progress only after this time: it usually finds few changes, and is over sooner. */
const QUIET_SWEEP_MS = 1500
/** Files between two progress events of a requested sweep. Most files have changed if it is slow. */
const SLOW_SWEEP_PROGRESS_FILES = 1000
const LAST_TIER = 4
/** For this long after a query, more are likely to follow. */
const INTERACTIVE_MS = 1000
/** The length of an indexing batch during this time, so that queries wait less. */
const INTERACTIVE_BATCH_MS = 10
const MAX_BATCH_MS = 500
/** How often stopped background work checks whether it can resume. */
const RESUME_CHECK_MS = 5000

type Result<M extends keyof IndexWorkerMethods> = IndexWorkerMethods[M]['result']
type Handlers = {
  [M in Exclude<keyof IndexWorkerMethods, 'index'>]: (
    args: IndexWorkerMethods[M]['args'],
  ) => Result<M> | Promise<Result<M>>
}

type Query<M extends keyof IndexWorkerMethods> = (
  /** Null while there is no usable one. */
  index: IndexHandle | null,
  args: IndexWorkerMethods[M]['args'],
) => Result<M>

/** What work that began in one root may still ask after another was opened. */
const LASTING_QUERIES: {
  [M in 'elements' | 'lookup' | 'findElements' | 'memberUses' | 'modelGraph']: Query<M>
} = {
  elements: (index, filter) => ({
    ready: index !== null,
    elements: index ? listElements(index, filter) : [],
  }),
  lookup: (index, { queries = [] }) => ({ elements: index ? lookupElements(index, queries) : [] }),
  findElements: (index, { name }) => (index ? findElements(index, name) : []),
  memberUses(index, { kind, owner, name }) {
    return { uses: index ? findMemberUses(index, kind, owner, name) : [], partial: index === null }
  },
  modelGraph: (index) => ({
    ready: index !== null,
    models: index ? listModels(index) : [],
    references: index ? listModelReferences(index) : [],
  }),
}

/** One indexing run for a root. A newer run makes it stale; it then stops silently after its current batch. */
interface Run {
  root: string
  dbPath: string | undefined
  index: WritableIndex
  /** Continues an interrupted index. */
  resumed: boolean
  stopAfterTier: number
  isStale: () => boolean
}

/** Handles the requests of `IndexWorkerMethods`, with one open index at a time. */
export function createIndexRequests({
  post,
  end,
  startSourceThread,
  removeFile = removePathSync,
}: IndexRequestsDeps) {
  let index: WritableIndex | null = null
  let root = ''
  let dbPath: string | undefined
  /** Whether the current run has replied to its "index" request. */
  let ready = false
  /** Whether all source code has been indexed. */
  let tier4Complete = false
  let generation = 0
  let lastQueryAt = Number.NEGATIVE_INFINITY
  /** How long requests have kept the thread busy since the last indexing batch. */
  let requestMs = 0
  let rebuiltFor: string | undefined
  /** Background work that failed and is waiting to be resumed. */
  let stopped: { reason: string; retry: () => void; timer: NodeJS.Timeout } | undefined

  const handlers: Handlers = {
    summary: () => ({
      ready,
      root,
      tier4Complete,
      modelTypes: whenReady(listModelTypes),
      models: whenReady(listModels),
      ...(stopped && { error: stopped.reason }),
    }),
    elements: (filter) => LASTING_QUERIES.elements(readyIndex(), filter),
    lookup: (args) => LASTING_QUERIES.lookup(readyIndex(), args),
    suggestNames: (query) => ({ names: whenReady((index) => suggestNames(index, query)) }),
    findElements: (args) => LASTING_QUERIES.findElements(requireIndex(), args),
    findMethods: ({ name, limit }) => findMethods(requireIndex(), name, limit),
    modelGraph: (args) => LASTING_QUERIES.modelGraph(readyIndex(), args),
    reindex: ({ packages }) => {
      resume()
      const { index, root, isStale } = startRun(requireIndex(), false)
      const started = performance.now()
      const onProgress = (files: number) => {
        if (performance.now() - started > QUIET_SWEEP_MS) post({ type: 'progress', files, phase: 'reindex' })
      }
      return reindexChangedAsync(
        index,
        root,
        onProgress,
        SLOW_SWEEP_PROGRESS_FILES,
        isStale,
        batchMs,
        packages,
      )
    },
    searchSources: ({ search = '', ...options }) => {
      return { hits: searchSources(requireIndex(), search, options), partial: isPartial() }
    },
    memberUses: (args) => ({ ...LASTING_QUERIES.memberUses(requireIndex(), args), partial: isPartial() }),
    elementUses: ({ type, name }) => ({
      uses: findElementUses(requireIndex(), type, name),
      partial: isPartial(),
    }),
    searchQuery: ({ search = '', limit }) => {
      const index = requireIndex()
      try {
        return { hits: searchMetadata(index, search, { limit }), partial: isPartial() }
      } catch (error) {
        const hits = error instanceof UnfinishedSearchError ? error.hits : []
        return { hits, partial: isPartial(), error: handleError(error) }
      }
    },
    delegates: ({ name = '' }) => {
      requireIndex()
      const delegates = whenReady((index) => listElementDelegates(index, name))
      return { ready, partial: !tier4Complete, delegates }
    },
    findEventHandlers: ({ attribute = 'DataEventHandler', target = '', ...query }) => {
      requireIndex()
      const hits = whenReady((index) => findEventHandlers(index, { attribute, target, ...query }))
      return { hits, partial: !tier4Complete }
    },
    tests: ({ model, limit }) => {
      const index = requireIndex()
      const state = { ready, partial: !tier4Complete }
      try {
        return { ...state, ...(ready ? discoverTests(index, { model, limit }) : NO_TESTS) }
      } catch (error) {
        return { ...state, ...NO_TESTS, error: handleError(error) }
      }
    },
    references: ({ name = '', limit }) => {
      requireIndex()
      return { ready, hits: whenReady((index) => searchSources(index, name, { limit })) }
    },
    names: ({ search, limit }) => {
      requireIndex()
      return { ready, hits: whenReady((index) => listElements(index, { search, limit })) }
    },
    indexFiles: ({ paths = [], onlyChanged = false }) => {
      const index = requireIndex()
      const wanted = onlyChanged ? paths.filter((path) => !isUpToDate(index, root, path)) : paths
      const indexed = indexFiles(index, root, wanted).filter((id) => id !== null).length
      return { indexed, total: wanted.length }
    },
    counts: () => countRows(requireIndex()),
    shutdown: () => {
      close()
      return { closed: true }
    },
  }

  return {
    async receive({ id, method, closedIndex, ...args }: WorkerRequest) {
      if (closedIndex) return queryClosed(closedIndex as ClosedIndex, id, method, args)
      try {
        if (method === 'index') return startIndexing(id, args as unknown as IndexRunRequest)
        if (!Object.hasOwn(handlers, method)) throw new Error(`unknown method ${method}`)
        lastQueryAt = performance.now()
        const handler = handlers[method as keyof typeof handlers] as (args: unknown) => unknown
        let result: unknown
        try {
          result = handler(args)
        } finally {
          requestMs += performance.now() - lastQueryAt
        }
        post({ id, result: await result })
        if (method === 'shutdown') end()
      } catch (error) {
        post({ id, error: handleError(error) })
      }
    },
  }

  /** Replies from the stored index of a root that is no longer open. */
  function queryClosed({ root, dbPath }: ClosedIndex, id: number, method: string, args: object) {
    let stored: IndexHandle | undefined
    try {
      if (!Object.hasOwn(LASTING_QUERIES, method)) throw new Error(`${method} needs the open index`)
      const query = LASTING_QUERIES[method as keyof typeof LASTING_QUERIES] as Query<keyof IndexWorkerMethods>
      stored = openIndexForReading(dbPath)
      if (readFingerprint(stored).root !== resolve(root))
        throw new Error(`the index of ${root} is incomplete`)
      post({ id, result: query(stored, args as never) })
    } catch (error) {
      post({ id, error: messageOf(error) })
    } finally {
      stored?.close()
    }
  }

  function startIndexing(id: number, request: IndexRunRequest) {
    const started = performance.now()
    if (!request.root) throw new Error('index needs root')
    close()
    root = request.root
    dbPath = request.dbPath
    const attached = request.forceFull ? null : attach()
    index = attached?.index ?? openEmpty()
    const run = startRun(index, attached !== null, request.stopAfterTier)
    const reply = (stats: Partial<IndexStats>) => {
      ready = true
      const durationMs = Math.round(performance.now() - started)
      post({ id, result: { ...countRows(run.index), durationMs, cached: false, ...stats, dbPath } })
    }
    if (attached?.isComplete) {
      tier4Complete = true
      reply({ cached: true })
      setImmediate(() => void inBackground(run, () => sweep(run)))
      return
    }
    indexInTiers(run, request.earlyReply, reply).catch((error: unknown) => {
      if (run.isStale() || error instanceof IndexCancelledError) return
      post({ id, error: messageOf(error) })
    })
  }

  /** Cancels the current run and closes the index. */
  function close() {
    generation++
    clearStopped()
    index?.close()
    index = null
    ready = false
    tier4Complete = false
  }

  /** Opens the stored index of this root, complete or interrupted. Returns null if there is no usable one. */
  function attach(): { index: WritableIndex; isComplete: boolean } | null {
    if (!dbPath || !existsSync(dbPath)) return null
    let stored: WritableIndex | null = null
    try {
      stored = openIndex(dbPath, startSourceThread)
      const { schemaVersion, root: completeRoot, startedRoot } = readFingerprint(stored)
      const isOurs = startedRoot === null || startedRoot === resolve(root)
      if (schemaVersion === INDEX_SCHEMA_VERSION && isOurs) {
        const { files } = countRows(stored)
        if (completeRoot === null) post({ type: 'index-resumed', files, dbPath })
        return { index: stored, isComplete: completeRoot !== null }
      }
      stored.close()
      post({ type: 'reindex-error', error: `fingerprint mismatch in ${dbPath}, rebuilding` })
    } catch (error) {
      stored?.close()
      const reason = messageOf(error)
      post({ type: 'reindex-error', error: `cache attach failed for ${dbPath}: ${reason} — rebuilding` })
    }
    return null
  }

  function openEmpty(): WritableIndex {
    return dbPath ? openEmptyIndex(dbPath, removeFile, startSourceThread) : openIndex()
  }

  function startRun(index: WritableIndex, resumed: boolean, stopAfterTier = LAST_TIER): Run {
    const own = generation
    return { index, root, dbPath, resumed, stopAfterTier, isStale: () => own !== generation }
  }

  async function indexInTiers(
    run: Run,
    earlyReply: boolean | undefined,
    reply: (stats: Partial<IndexStats>) => void,
  ) {
    const { resumed, stopAfterTier } = run
    const { totalFiles } = await indexFolderTiered(run.index, run.root, {
      ...runOptions(run),
      stopAfterTier: 1,
    })
    if (earlyReply ?? totalFiles >= EARLY_REPLY_MIN_FILES) {
      reply({ partial: true, tier: 1, resumed })
      void inBackground(run, () => finishTiers(run))
      return
    }
    const { unreadable } = await indexFolderTiered(run.index, run.root, runOptions(run))
    if (stopAfterTier >= LAST_TIER) {
      markComplete(run)
      announceStored(run)
    }
    reply({
      partial: stopAfterTier < LAST_TIER,
      resumed,
      ...(unreadable.length > 0 && { unreadable }),
    })
  }

  async function finishTiers(run: Run) {
    const result = await indexFolderTiered(run.index, run.root, runOptions(run))
    const converged = run.stopAfterTier >= LAST_TIER
    // The event makes readers open the database, so it must be marked complete first.
    if (converged) markComplete(run)
    const tier = result.tiers.at(-1)?.tier ?? 1
    post({ type: 'index-tier-complete', ...result, tier, converged, ...countRows(run.index) })
    if (converged) announceStored(run)
  }

  async function sweep(run: Run) {
    const onProgress = (files: number) => post({ type: 'progress', files, phase: 'reindex' })
    const { index, root, isStale } = run
    const stats = await reindexChangedAsync(index, root, onProgress, SWEEP_PROGRESS_FILES, isStale, batchMs)
    post({ type: 'reindexed', ...stats })
    if (run.dbPath && existsSync(root)) removeUnusedIndexes(dirname(run.dbPath))
  }

  function markComplete({ index, root }: Run) {
    // Syncs both files to disk. After a power failure, a complete index could otherwise lack words of the source code.
    checkpointWal(index)
    tier4Complete = true
    writeFingerprint(index, root)
  }

  function announceStored({ dbPath }: Run) {
    if (!dbPath) return
    const megabytes = (indexSize(dbPath) / 2 ** 20).toFixed(1)
    post({ type: 'index-persisted', dbPath, megabytes })
  }

  /** Runs work that no request is waiting for. It ends silently if its run has become stale. */
  async function inBackground(run: Run, work: () => Promise<void>) {
    try {
      if (!run.isStale()) await work()
    } catch (error) {
      if (run.isStale() || error instanceof IndexCancelledError) return
      stop(error, () => void inBackground(run, work))
    }
  }

  /** Reports failed background work. It is retried once the cause may be gone, or by a "reindex" request. */
  function stop(error: unknown, retry: () => void) {
    const canResume = resumeCondition(error, dbPath)
    const timer = setInterval(() => canResume() && resume(), RESUME_CHECK_MS)
    stopped = { reason: handleError(error), retry, timer }
    post({ type: 'reindex-error', error: stopped.reason, stopped: true })
  }

  function resume() {
    const retry = stopped?.retry
    clearStopped()
    retry?.()
  }

  function clearStopped() {
    clearInterval(stopped?.timer)
    stopped = undefined
  }

  /** Returns the error message for the reply, and schedules a rebuild if the database is corrupt. */
  function handleError(error: unknown): string {
    if (hasCode(error, 'SQLITE_CORRUPT', 'SQLITE_NOTADB')) setImmediate(rebuildOnce, generation)
    return messageOf(error)
  }

  function rebuildOnce(damagedGeneration: number) {
    // Rebuild each database only once: repeated corruption points to a faulty disk.
    if (damagedGeneration !== generation || rebuiltFor === dbPath) return
    rebuiltFor = dbPath
    post({ type: 'reindex-error', error: `index ${dbPath} is damaged, rebuilding` })
    rebuild()
  }

  function rebuild() {
    close()
    try {
      index = openEmpty()
    } catch (error) {
      return stop(error, rebuild)
    }
    const run = startRun(index, false)
    void inBackground(run, async () => {
      await indexFolderTiered(run.index, run.root, { ...runOptions(run), stopAfterTier: 1 })
      ready = true
      await finishTiers(run)
    })
  }

  function runOptions({ stopAfterTier, isStale }: Run): TieredIndexOptions {
    return {
      stopAfterTier,
      shouldStop: isStale,
      batchMs,
      onProgress: (progress) => post({ type: 'progress', files: progress.done, phase: 'index', ...progress }),
    }
  }

  /** The length of the next indexing batch. Indexing gets as much time as the requests, so they can't stop it. */
  function batchMs(): number {
    const isInteractive = performance.now() - lastQueryAt < INTERACTIVE_MS
    const wanted = Math.max(isInteractive ? INTERACTIVE_BATCH_MS : BATCH_MS, requestMs)
    requestMs = 0
    return Math.min(wanted, MAX_BATCH_MS)
  }

  /** Whether a search in source code may miss something. */
  function isPartial(): boolean {
    return !tier4Complete || (index !== null && index.sources.pending('normal') > 0)
  }

  function requireIndex(): WritableIndex {
    if (!index) throw new Error('not indexed yet')
    return index
  }

  function readyIndex(): IndexHandle | null {
    return ready ? index : null
  }

  function whenReady<T>(read: (index: IndexHandle) => T[]): T[] {
    const source = readyIndex()
    return source ? read(source) : []
  }
}

const NO_TESTS = { classes: [], truncated: false }

function countRows({ db }: IndexHandle): IndexCounts {
  const count = (table: string) =>
    db.prepare<[], { rows: number }>(`SELECT count(*) AS rows FROM ${table}`).get()!.rows
  return {
    files: count('files'),
    elements: count('elements'),
    methods: count('methods'),
    enumValues: count('enum_values'),
  }
}

function resumeCondition(error: unknown, dbPath: string | undefined): () => boolean {
  // Another process has locked the database, which only a retry can show to be over.
  if (hasCode(error, 'SQLITE_BUSY')) return () => true
  // Depending on the operation, SQLite reports a full disk as an I/O error.
  if (dbPath && hasCode(error, 'SQLITE_FULL', 'SQLITE_IOERR')) return watchFreeSpace(dbPath)
  return () => false
}

/** Compares by prefix, because SQLite's extended codes add a suffix (SQLITE_IOERR_WRITE). */
function hasCode(error: unknown, ...codes: string[]): boolean {
  const code = errorCode(error)
  return codes.some((known) => code.startsWith(known))
}
