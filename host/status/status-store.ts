/*
 * Keeps one immutable-style snapshot and a bounded log for each channel, both in the closure of
 * createStatusStore. The update methods write their log line first, if they have one, and then
 * pass the changed fields to feed, which replaces the snapshot and pushes it. Log entries go to
 * the channel's list and to the log file, and readers get copies of them. File counts are turned
 * into rate, percentage and remaining time with a clock that lasts across calls, until
 * aotProgressDone resets it.
 */
import { localTime } from '@tarn-forge/common/local-time'
import type { TierProgress } from '@tarn-forge/metadata-index/rows'
import type { IndexStats } from '../aot/index-protocol'
import type { LogFile } from '../log/log-file'
import type {
  CompileSummary,
  LanguageFeatures,
  StatusChannelEntry,
  StatusProgress,
  StatusSnapshot,
} from './channels'

/** The result of a finished index run. */
type IndexOutcome = Pick<IndexStats, 'elements' | 'methods'> &
  Partial<Pick<IndexStats, 'cached' | 'partial' | 'dbPath'>>

interface LogEntryInput {
  /** Defaults to "info". */
  level?: string
  msg: string
  opId?: string
  correlationIds?: string[]
}

/**
 * Holds the state of the index, the language server, the compiler and the AOS, and each channel's recent log.
 * Every state update pushes the whole snapshot to the pages once; logging pushes nothing.
 */
export type StatusStore = ReturnType<typeof createStatusStore>

/** The number of entries that a log channel keeps. */
const MAX_LOG_ENTRIES = 200
/** The number of entries returned by default. */
const DEFAULT_TAIL_LENGTH = 80

/** A file count below this means that a new run has begun, so the rate measurement restarts. */
const RATE_RESTART_FILES = 500

export function createStatusStore(log: Pick<LogFile, 'record'>, push: (snapshot: StatusSnapshot) => void) {
  const channels = new Map<string, StatusChannelEntry[]>()
  let snapshot = initialSnapshot()
  // A startedAt of 0 means that no measurement is running. The total is the best known size of the
  // run.
  let rateClock = { startedAt: 0, total: 0 }

  // Copies the snapshot and the changed part instead of writing into them, so snapshots handed out
  // earlier keep their values. The merge is shallow, and a field given as undefined overwrites the
  // old value; that is how failure is cleared.
  function feed<Part extends keyof StatusSnapshot>(part: Part, change: Partial<StatusSnapshot[Part]>) {
    snapshot = { ...snapshot, [part]: { ...snapshot[part], ...change } }
    push(snapshot)
  }

  function logLine(channel: string, msg: string) {
    logChannelEntry(channel, { msg })
  }

  function logChannelEntry(channel: string, { level = 'info', msg, opId, correlationIds }: LogEntryInput) {
    const entry: StatusChannelEntry = { ts: new Date().toISOString(), level, msg }
    // Set only when given, so that an entry has no keys with undefined values.
    if (opId !== undefined) entry.opId = opId
    if (correlationIds) entry.correlationIds = [...correlationIds]

    const entries = channels.get(channel) ?? []
    channels.set(channel, entries)
    entries.push(entry)
    // Entries are added one at a time, so removing the oldest one is enough to keep the limit.
    if (entries.length > MAX_LOG_ENTRIES) entries.shift()
    // The file gets every entry, also those that the list drops later, but not the correlation
    // ids.
    log.record({ level, channel, msg, opId: opId || undefined })
  }

  function channelEntries(channel: string, lines = DEFAULT_TAIL_LENGTH): StatusChannelEntry[] {
    const entries = channels.get(channel) ?? []
    // The start is calculated so that 0 lines give an empty list and a number above the length
    // gives everything: of 150 entries, 80 lines start at index 70. The clone keeps callers from
    // changing the stored entries.
    return structuredClone(entries.slice(Math.max(0, entries.length - lines)))
  }

  return {
    snapshot: () => snapshot,

    logLine,
    logChannelEntry,
    /** The newest entries, oldest first, as "HH:MM:SS message". */
    logTail: (channel: string, lines = DEFAULT_TAIL_LENGTH): string[] =>
      channelEntries(channel, lines).map(({ ts, msg }) => `${localTime(ts)} ${msg}`),
    channelEntries,

    aotIndexingStarted(root: string) {
      logLine('aot', `indexing started: ${root}`)
      feed('aot', { root, indexing: true, ready: false, progress: null, failure: undefined })
    },
    // In contrast to aotIndexStopped, this also clears ready, because there is no index to work
    // with.
    aotIndexFailed(failure: string) {
      feed('aot', { indexing: false, ready: false, progress: null, failure })
    },
    /** Background indexing has failed. The index stays usable with what it holds. */
    aotIndexStopped(failure: string) {
      feed('aot', { progress: null, failure })
    },
    aotIndexResumed() {
      feed('aot', { failure: undefined })
    },
    // A cached result is logged as such even if it is also partial. Without a dbPath the previous
    // path stays, whereas a missing cached flag resets the field to null.
    aotIndexCompleted({ elements, methods, cached, partial, dbPath }: IndexOutcome) {
      if (cached) logLine('aot', `loaded ${elements} elements from cache`)
      else if (partial)
        logLine('aot', `tier 1 ready: ${elements} elements — tiers 2-4 continuing in background`)
      else logLine('aot', `indexed ${elements} elements (${methods} methods)`)
      feed('aot', {
        indexing: false,
        ready: true,
        elements,
        methods,
        cached: cached ?? null,
        lastIndexedAt: new Date().toISOString(),
        progress: null,
        dbPath: dbPath ?? snapshot.aot.dbPath,
      })
    },
    /** Files have been added, changed or removed since the index was complete. */
    aotCountsChanged({ elements, methods }: Pick<IndexStats, 'elements' | 'methods'>) {
      feed('aot', { elements, methods })
    },
    /** Reports progress as a file count, for runs whose total is unknown. */
    aotProgress(files: number) {
      const { elements } = snapshot.aot
      // While the count is below 500 every call restarts the clock, so the rate then equals the
      // count. The total never shrinks until aotProgressDone, and without a known element count it
      // starts from the files seen.
      if (rateClock.startedAt === 0 || files < RATE_RESTART_FILES)
        rateClock = { startedAt: Date.now(), total: Math.max(rateClock.total, elements || files) }
      // At least one second, which avoids a division by zero and extreme rates right after the
      // start.
      const elapsed = Math.max(1, (Date.now() - rateClock.startedAt) / 1000)
      const rate = Math.round(files / elapsed)
      const total = Math.max(rateClock.total, elements, files)
      const percent = percentOf(files, total)
      // Unknown when the percentage is, and also at a rate of 0, which would divide by zero.
      const etaSeconds = percent !== null && rate > 0 ? Math.round((total - files) / rate) : null
      feed('aot', { progress: { files, rate, percent, etaSeconds, tier: null, label: null } })
    },
    aotTierProgress(progress: TierProgress) {
      feed('aot', { progress: tierProgressToStatus(progress) })
    },
    aotProgressDone() {
      // Without this reset, a next run whose first count is 500 or more would be measured from the
      // old start.
      rateClock = { startedAt: 0, total: 0 }
      feed('aot', { progress: null })
    },

    lspAttaching(retryCount: number) {
      logLine('lsp', retryCount === 0 ? 'attaching' : `attaching (retry ${retryCount})`)
      // The features belong to the previous connection and are unknown until they are reported
      // again.
      feed('lsp', { state: 'attaching', retryCount, languageFeatures: null })
    },
    lspConnected(dbAttached: boolean | null) {
      // Null and false both read as waiting for the index; the snapshot keeps the difference.
      logLine('lsp', `connected, ${dbAttached ? 'using' : 'waiting for'} the metadata index`)
      feed('lsp', { state: 'connected', retryCount: 0, dbAttached, lastError: null })
    },
    lspLanguageFeatures(languageFeatures: LanguageFeatures | null) {
      if (languageFeatures === 'degraded-no-binding') logLine('lsp', DEGRADED)
      feed('lsp', { languageFeatures })
    },
    lspDown(error?: string) {
      logLine('lsp', error ? `down: ${error}` : 'down')
      feed('lsp', { state: 'down', lastError: error ?? null })
    },
    lspDbAttachFailed(message: string) {
      logLine('lsp', `db attach failed: ${message}`)
      // The connection state is left alone, since only the database is missing.
      feed('lsp', { dbAttached: false, lastError: message })
    },

    compileBuilding(module: string) {
      logLine('compile', `building ${module}...`)
      // Clears the previous result, so a running build is never shown beside an old outcome.
      feed('compile', { lastCompile: null, building: module })
    },
    compileToolchain(xppcPath: string | null, packagesPath: string | null) {
      logLine('compile', xppcPath ? `xppc detected: ${xppcPath}` : 'xppc not found')
      feed('compile', { xppcPath, packagesPath })
    },
    // Null ends the build without a result: nothing is logged, and lastCompile stays empty. The
    // duration is logged in rounded seconds, 2500 ms as 3s.
    compileFinished(result: CompileSummary | null) {
      if (result) {
        const { module, errors, warnings, durationMs } = result
        const seconds = Math.round(durationMs / 1000)
        logLine('compile', `${module}: ${errors} errors, ${warnings} warnings, ${seconds}s`)
      }
      feed('compile', { building: null, lastCompile: result })
    },

    aosConfigured(baseUrl: string | null) {
      // What was known about the previous address says nothing about the new one, so reachable
      // returns to unknown.
      feed('aos', { baseUrl, reachable: null })
    },
    aosPing(reachable: boolean) {
      logLine('aos', `${snapshot.aos.baseUrl} -> ${reachable ? 'reachable' : 'unreachable'}`)
      feed('aos', { reachable })
    },
  }
}

/**
 * Converts the indexer's own figures without the rate clock. Fractions are rounded, 12.5 files per
 * second to 13, and an unknown remaining time stays null.
 */
export function tierProgressToStatus(progress: TierProgress): StatusProgress {
  const { tier, label, done, total, filesPerSec, etaSeconds } = progress
  return {
    files: done,
    rate: Math.round(filesPerSec),
    percent: percentOf(done, total),
    etaSeconds: etaSeconds === null ? null : Math.round(etaSeconds),
    tier,
    label,
  }
}

/** Capped at 99, because completion is reported separately. */
function percentOf(done: number, total: number): number | null {
  // The comparison also covers a total of 0, which would otherwise divide by zero. 999 of 1000
  // rounds to 100 and is shown as 99.
  return done < total ? Math.min(99, Math.round((done / total) * 100)) : null
}

// The parser is bundled, so this state occurs only when it is turned off for testing.
const DEGRADED =
  'language features DEGRADED: the X++ parser is switched off ' +
  '— diagnostics/symbols/hover OFF, definition/references still on. ' +
  'Fix: start without XPP_PARSER_DISABLE'

/**
 * Builds new objects for each store. The failure field is left out, which means that none has been
 * reported.
 */
function initialSnapshot(): StatusSnapshot {
  return {
    aot: {
      root: '',
      ready: false,
      indexing: false,
      elements: 0,
      methods: 0,
      cached: null,
      lastIndexedAt: null,
      progress: null,
      dbPath: null,
    },
    lsp: { state: 'down', retryCount: 0, dbAttached: null, lastError: null, languageFeatures: null },
    compile: { xppcPath: null, packagesPath: null, lastCompile: null, building: null },
    aos: { baseUrl: null, reachable: null },
  }
}
