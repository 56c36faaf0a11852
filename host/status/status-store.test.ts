/*
 * Tests the status store with a stopped clock, a log that collects records and a push function
 * that collects snapshots. A table covers the plain state updates, each checked for its snapshot,
 * its single push and its log lines. Separate tests cover the log's limits, the optional entry
 * fields and the arithmetic of progress.
 */
import { localTime } from '@tarn-forge/common/local-time'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { StatusSnapshot } from './channels'
import { createStatusStore, tierProgressToStatus } from './status-store'

// Months count from 0, so this is 2 January. The clock moves only when a test advances it, which
// makes every timestamp equal to NOW.
beforeEach(() => void vi.useFakeTimers({ now: Date.UTC(2026, 0, 2, 9, 5, 7, 123) }))
afterEach(() => void vi.useRealTimers())

function setUp() {
  const pushes: StatusSnapshot[] = []
  const records: unknown[] = []
  const log = { record: (record: unknown) => void records.push(record) }
  return { pushes, records, status: createStatusStore(log, (snapshot) => void pushes.push(snapshot)) }
}

type Feed = (status: ReturnType<typeof setUp>['status']) => void

const NOW = '2026-01-02T09:05:07.123Z'

// Each row holds a name, the call, the part of the snapshot it changes, the expected messages of
// the channel with the same name, and the fields to check in that part.
test.each<[string, Feed, string, string[], object]>([
  [
    'a start',
    (s) => s.aotIndexingStarted('/aot'),
    'aot',
    ['indexing started: /aot'],
    { root: '/aot', indexing: true, ready: false },
  ],
  [
    'a full index',
    (s) => s.aotIndexCompleted({ elements: 7, methods: 3, dbPath: '/x.db' }),
    'aot',
    ['indexed 7 elements (3 methods)'],
    {
      ready: true,
      indexing: false,
      elements: 7,
      methods: 3,
      cached: null,
      dbPath: '/x.db',
      lastIndexedAt: '2026-01-02T09:05:07.123Z',
    },
  ],
  [
    'a cached index',
    (s) => s.aotIndexCompleted({ elements: 7, methods: 3, cached: true, partial: true }),
    'aot',
    ['loaded 7 elements from cache'],
    { cached: true },
  ],
  [
    'a first tier',
    (s) => s.aotIndexCompleted({ elements: 7, methods: 0, partial: true }),
    'aot',
    ['tier 1 ready: 7 elements — tiers 2-4 continuing in background'],
    { ready: true },
  ],
  ['a first try', (s) => s.lspAttaching(0), 'lsp', ['attaching'], { state: 'attaching' }],
  [
    'a retry',
    (s) => s.lspAttaching(2),
    'lsp',
    ['attaching (retry 2)'],
    { retryCount: 2, languageFeatures: null },
  ],
  [
    'a connection',
    (s) => s.lspConnected(null),
    'lsp',
    ['connected, waiting for the metadata index'],
    { state: 'connected', lastError: null },
  ],
  ['a stop', (s) => s.lspDown(), 'lsp', ['down'], { state: 'down', lastError: null }],
  ['a crash', (s) => s.lspDown('exit 1'), 'lsp', ['down: exit 1'], { lastError: 'exit 1' }],
  [
    'no database',
    (s) => s.lspDbAttachFailed('busy'),
    'lsp',
    ['db attach failed: busy'],
    { dbAttached: false, lastError: 'busy' },
  ],
  ['full features', (s) => s.lspLanguageFeatures('full'), 'lsp', [], { languageFeatures: 'full' }],
  [
    'a build',
    (s) => s.compileBuilding('Fleet'),
    'compile',
    ['building Fleet...'],
    { building: 'Fleet', lastCompile: null },
  ],
  ['no compiler', (s) => s.compileToolchain(null, null), 'compile', ['xppc not found'], { xppcPath: null }],
  [
    'a finished build',
    (s) => s.compileFinished({ module: 'Fleet', errors: 1, warnings: 2, durationMs: 2500 }),
    'compile',
    ['Fleet: 1 errors, 2 warnings, 3s'],
    { building: null, lastCompile: { module: 'Fleet', errors: 1, warnings: 2, durationMs: 2500 } },
  ],
  [
    'a build without result',
    (s) => s.compileFinished(null),
    'compile',
    [],
    { building: null, lastCompile: null },
  ],
])('%s shows in the snapshot, in one push and in the log', (_what, feed, part, messages, change) => {
  const { status, pushes } = setUp()
  feed(status)
  // Comparing with a list of one proves that the update pushed exactly once, and that it pushed
  // the state which snapshot now returns.
  expect(pushes).toEqual([status.snapshot()])
  // Only the fields named in the row are compared; the others may have any value.
  expect(pushes[0]).toHaveProperty(part, expect.objectContaining(change))
  expect(status.channelEntries(part).map(({ msg }) => msg)).toEqual(messages)
})

test('the log line of an AOS ping includes the URL', () => {
  const { status, pushes } = setUp()
  status.aosConfigured('https://vm')
  status.aosPing(false)
  status.aosPing(false)
  // An unchanged result is logged again. Formatting the expected time with localTime keeps the
  // test independent of the time zone.
  expect(status.logTail('aos')).toEqual(Array(2).fill(`${localTime(NOW)} https://vm -> unreachable`))
  // One push for the configuration, which writes no log line, and one for each ping.
  expect(pushes).toHaveLength(3)
})

test('a channel keeps its newest 200 entries; every entry reaches the log file', () => {
  const { status, records, pushes } = setUp()
  for (let line = 1; line <= 201; line++) status.logLine('aot', `${line}`)
  expect(status.logTail('aot', 500)).toHaveLength(200)
  // The default of 80 lines gives 122 to 201.
  expect(status.logTail('aot')).toEqual(Array.from({ length: 80 }, (_, i) => `${localTime(NOW)} ${122 + i}`))
  // Zero must give no lines; a plain slice(-lines) would return all of them here.
  expect(status.logTail('aot', 0)).toEqual([])
  expect(status.logTail('nothing')).toEqual([])
  expect(records).toHaveLength(201)
  expect(pushes).toEqual([])
})

test('a structured entry has only the fields that were given', () => {
  const { status, records } = setUp()
  status.logChannelEntry('ude-deploy', {
    level: 'error',
    msg: 'import failed',
    opId: 'op-1',
    correlationIds: ['a'],
  })
  status.logChannelEntry('ude-deploy', { msg: 'retry' })
  // The strict comparison also rejects keys that are present but undefined, so the second entry
  // must lack opId and correlationIds altogether.
  expect(status.channelEntries('ude-deploy')).toStrictEqual([
    {
      ts: '2026-01-02T09:05:07.123Z',
      level: 'error',
      msg: 'import failed',
      opId: 'op-1',
      correlationIds: ['a'],
    },
    { ts: '2026-01-02T09:05:07.123Z', level: 'info', msg: 'retry' },
  ])
  // The correlation ids stay in the channel's entry and aren't part of the log record.
  expect(records[0]).toEqual({ level: 'error', channel: 'ude-deploy', msg: 'import failed', opId: 'op-1' })
})

test('progress by count measures its rate since the count began', () => {
  const { status } = setUp()
  const progress = (files: number) => {
    status.aotProgress(files)
    return status.snapshot().aot.progress
  }
  // No time has passed, so the minimum of one second applies and the rate is 450. The only total
  // known is the count itself, hence no percentage.
  expect(progress(450)).toMatchObject({ files: 450, rate: 450, percent: null, etaSeconds: null })
  status.aotIndexCompleted({ elements: 10_000, methods: 0 })
  vi.advanceTimersByTime(4000)
  // 2000 files in 4 seconds give 500 per second. Of the 10,000 elements known by now that is 20%,
  // and the other 8000 take 16 seconds.
  expect(progress(2000)).toMatchObject({ rate: 500, percent: 20, etaSeconds: 16 })
  // 99.99% would round to 100 and is capped.
  expect(progress(9_999)?.percent).toBe(99)
  status.aotProgressDone()
  expect(status.snapshot().aot.progress).toBeNull()
  // aotProgressDone has reset the clock, so the rate is measured over the minimum of one second
  // again, although the count isn't below 500.
  expect(progress(2000)?.rate).toBe(2000)
})

test('tier progress is rounded', () => {
  const progress = { tier: 2, label: 'members', done: 50, total: 100, filesPerSec: 12.5, etaSeconds: 3.6 }
  const expected = { files: 50, rate: 13, percent: 50, etaSeconds: 4, tier: 2, label: 'members' }
  expect(tierProgressToStatus(progress)).toEqual(expected)
  // When all is done there is no percentage left to show.
  expect(tierProgressToStatus({ ...progress, done: 100 }).percent).toBeNull()
})
