/*
 * Measures the index worker from outside, by sending it requests as a client and timing its
 * replies and events. Full builds, starts, rescans, an interrupted build and searches all use one
 * database file, so the measurements run one after another and build on the state that the
 * previous one left. Most times are set against a simpler baseline that runs in a thread of its
 * own. Each client gets a new worker and is ended before the next measurement starts.
 */
import { readdirSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { IndexWorkerEvent, IndexWorkerMessage, IndexWorkerMethods } from '../host/aot/index-protocol'
import { startIndexThread } from '../host/aot/index-thread'
import { bundlePrograms } from './bundle-programs'
import { type Figure, type Measure, median, medianTime, percentile } from './figure'
import { metadataFolder } from './metadata-folder'

/**
 * Shared by all measurements. `measureStarts`, `measureQueries` and `measurePhrases` need the
 * complete index that an earlier build left here.
 */
const DATABASE = resolve('.bench', 'index.db')
const STARTS = 7
const TIER_RUNS = 3
/** How many hits the search view asks for. */
const SEARCH_LIMIT = 30
/** The delay between two queries while the index is being built. */
const QUERY_INTERVAL_MS = 25
/** The delay between two queries of a user who works while the index is built or scanned. */
const WORKING_INTERVAL_MS = 250
/** How many hits the explorer asks for. */
const EXPLORER_SEARCH_LIMIT = 500
/** Phrases of common words: frequent, rare and absent ones, and some that start or end inside a word. */
const PHRASES = [
  'next insert(',
  'if (!ret)',
  'if(!ret)',
  'ext insert(',
  'Table.insert(',
  '.insert()',
  '::insert(',
  'return false;',
  'return this',
  'ret = t',
  'select forupdate',
  'this.update(',
  'i = 0',
]

export const measure: Measure = async ({ files }) => {
  const root = await metadataFolder(files)
  const programs = await buildPrograms()
  await measureBaseline(programs, 'sources', root) // Warms the file system cache.

  // Measure memory first, while this process has allocated little else.
  const { megabytes } = await indexFully(programs, root, [])
  const tiers = await measureTiers(programs, root)
  const queries = searches(root)
  const busy = await indexFully(programs, root, Object.values(queries).flat())
  // Must follow a full build, because it throws if the worker does not report a cached index.
  const starts = await measureStarts(programs, root)
  const working = await measureWhileWorking(programs, root, queries)
  const queryFigures = await measureQueries(programs, root, queries)
  const phrases = await measurePhrases(programs, root)

  return [
    {
      name: 'indexing tier 1, until the explorer is usable',
      value: tiers.first,
      unit: 'ms',
      baseline: { name: 'reading the first 4 KB of every file', value: tiers.heads },
      aim: 4,
    },
    {
      name: 'indexing all tiers',
      value: tiers.all,
      unit: 'ms',
      baseline: {
        name: 'reading every file and its method texts into a full-text table',
        value: tiers.sources,
      },
      aim: 5,
    },
    {
      name: 'start with an unchanged index, to the first reply',
      value: starts.reply,
      unit: 'ms',
      baseline: { name: 'a thread that opens it and counts four tables', value: starts.counts },
      aim: 2,
    },
    {
      name: 'rescan that finds no changes',
      value: starts.sweep,
      unit: 'ms',
      baseline: { name: 'listing and stat of every file', value: starts.stats },
      aim: 2,
    },
    ...working,
    ...queryFigures,
    phrases,
    { name: 'searches while tiers 2 to 4 run, 95th percentile', value: busy.reply, unit: 'ms', aim: 100 },
    { name: 'memory of the process during a full index', value: megabytes, unit: 'MB', aim: 400 },
  ]
}

/**
 * A union with one member per worker method, so that a method can only be combined with its own
 * arguments.
 */
type Query = {
  [M in keyof IndexWorkerMethods]: { method: M; args: IndexWorkerMethods[M]['args'] }
}[keyof IndexWorkerMethods]

/** Typical queries: names as they are typed, words and phrases of code, and event handlers. */
function searches(root: string): Record<string, Query[]> {
  const paths = readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((path) =>
    path.endsWith('.xml'),
  )
  // Takes 40 names at even distances: of 1,000 paths, every 25th. With fewer than 40 paths names
  // repeat, and without any this throws.
  const names = Array.from({ length: 40 }, (_, index) => {
    const path = paths[Math.floor((index * paths.length) / 40)]!
    return basename(path, '.xml')
  })
  const search = (text: string): Query => ({
    method: 'searchQuery',
    args: { search: text, limit: SEARCH_LIMIT },
  })
  // Simulates typing by the first 3, 5 and 8 letters and the whole name, which makes 160 searches.
  const typed = names.flatMap((name) => [3, 5, 8, name.length].map((length) => search(name.slice(0, length))))
  // Searches for letters from within a name: `CustTableLookup` gives `bleLooku`.
  const inside = names.map((name) => search(name.slice(6, 14)))
  const code = ['ttsbegin', 'return null', 'custTable', 'select forupdate', 'super()', 'strFmt(', 'ttsbeg']
  // The keys become the names of the figures in `measureQueries`.
  return {
    'element search while typing': [...typed, ...inside, search('insert'), search('validateWrite')],
    'code: search': [...code, ...names].map((text) => search(`code:"${text}"`)),
    'find handlers': names.map((target) => ({ method: 'findEventHandlers', args: { target } })),
  }
}

async function measureQueries(
  programs: Programs,
  root: string,
  queries: Record<string, Query[]>,
): Promise<Figure[]> {
  const client = await startIndexedClient(programs, root)
  const figures: Figure[] = []
  for (const [name, group] of Object.entries(queries)) {
    const times: number[] = []
    // Asks one query at a time, so no query waits for another. Each runs once, without a warm-up.
    // Of the 202 element searches, the reported time is the 192nd in ascending order.
    for (const query of group) times.push(await client.time(query))
    figures.push({ name: `${name}, 95th percentile`, value: percentile(times, 95), unit: 'ms', aim: 30 })
  }
  await client.end()
  return figures
}

async function measurePhrases(programs: Programs, root: string): Promise<Figure> {
  const client = await startIndexedClient(programs, root)
  let slowest = { text: '', time: 0 }
  for (const text of PHRASES) {
    const args = { search: `code:"${text}"`, limit: EXPLORER_SEARCH_LIMIT }
    // Asks four times per phrase: once to warm up and three times for the median.
    const time = await medianTime(() => client.ask({ method: 'searchQuery', args }), 3)
    if (time > slowest.time) slowest = { text, time }
  }
  await client.end()
  // Runs after the client has ended, so that its worker does not compete for the disk. The aim of
  // 0.1 means that the slowest phrase may take a tenth of this: 200 ms if reading takes 2 seconds.
  const { work } = await measureBaseline(programs, 'contents', root)
  return {
    name: `slowest phrase of common words, "${slowest.text}"`,
    value: slowest.time,
    unit: 'ms',
    baseline: { name: 'reading every file once', value: work },
    aim: 0.1,
  }
}

/** Starts a worker on the complete index and waits until its sweep has finished. */
async function startIndexedClient(programs: Programs, root: string) {
  const client = startClient(programs)
  await client.ask({ method: 'index', args: { root, dbPath: DATABASE } })
  // The listener is set only after the reply. An event without a listener is dropped, so this
  // relies on the worker sending `reindexed` after its reply.
  await client.event('reindexed')
  return client
}

/** Alternates with the baselines, so that changing load on the machine affects both alike. */
async function measureTiers(programs: Programs, root: string) {
  const times = { first: [] as number[], heads: [] as number[], all: [] as number[], sources: [] as number[] }
  for (let run = 0; run < TIER_RUNS; run++) {
    // Includes the start of the thread, since the index request also goes to a worker that has
    // just been created.
    times.heads.push((await measureBaseline(programs, 'heads', root)).withStart)
    times.sources.push((await measureBaseline(programs, 'sources', root)).withStart)
    const { firstTier, allTiers } = await indexFully(programs, root, [])
    times.first.push(firstTier)
    times.all.push(allTiers)
  }
  return medians(times)
}

/** Builds a full index from scratch, and cycles through the queries once tier 1 is done. */
async function indexFully(programs: Programs, root: string, queries: Query[]) {
  let peak = 0
  // Samples the resident memory of the whole process, including its worker threads, every 20 ms.
  // That is why `measure` wants this process to have allocated little before.
  const memory = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20)
  const client = startClient(programs)
  const started = performance.now()
  await client.ask({
    method: 'index',
    args: { root, dbPath: DATABASE, forceFull: true, earlyReply: true },
  })
  // With `earlyReply`, the reply marks the end of tier 1, and the event below marks the end of the
  // remaining tiers.
  const firstTier = performance.now() - started
  let isDone = false
  // The duration is taken when the event arrives. The loop below may still be in a query or a
  // pause then, and that must not count. The flag exists because the loop can't ask a promise
  // whether it is settled.
  const done = client.event('index-tier-complete').then(() => {
    isDone = true
    return performance.now() - started
  })
  const times: number[] = []
  for (let turn = 0; !isDone && queries.length > 0; turn++) {
    // Steps of 7 mix the groups instead of finishing one before the next. They reach every query
    // as long as the number of queries is not a multiple of 7: with 289 queries, turn 42 continues
    // at index 5.
    times.push(await client.time(queries[(turn * 7) % queries.length]!))
    await pause(QUERY_INTERVAL_MS)
  }
  const allTiers = await done
  clearInterval(memory)
  await client.end()
  // Without queries, `reply` is NaN. The callers that pass none don't read it.
  return { firstTier, allTiers, megabytes: peak / 2 ** 20, reply: percentile(times, 95) }
}

/** Compares indexing while the user works with the same runs without any requests. */
async function measureWhileWorking(
  programs: Programs,
  root: string,
  queries: Record<string, Query[]>,
): Promise<Figure[]> {
  // Both calls return the same three names, which pair each figure with its own baseline below. An
  // aim of 2 lets the queries double the duration at most.
  const alone = await timeRuns(programs, root, [])
  const working = await timeRuns(programs, root, [
    { method: 'tests', args: {} },
    ...Object.values(queries).flat(),
  ])
  return Object.entries(working).map(([name, value]) => ({
    name: `${name} with a query every ${WORKING_INTERVAL_MS} ms`,
    value,
    unit: 'ms',
    baseline: { name: 'the same without queries', value: alone[name as keyof typeof alone] },
    aim: 2,
  }))
}

/**
 * The order of the runs matters. The forced build gives the duration for timing the kill, the
 * killed build leaves an unfinished index to resume, and the resumed one leaves a complete index
 * to rescan.
 */
async function timeRuns(programs: Programs, root: string, queries: Query[]) {
  const index = { root, dbPath: DATABASE, earlyReply: true }
  const first = await timeUntil('index-tier-complete', { ...index, forceFull: true })
  const killed = startClient(programs)
  // Not awaited, because a request that is still open when the worker is killed never settles.
  void killed.ask({ method: 'index', args: { ...index, forceFull: true } })
  // Kills the build after a third of the time that a full one took: after 3 seconds if that was 9.
  await pause(first / 3)
  await killed.kill()
  const resumed = await timeUntil('index-tier-complete', index)
  const rescan = await timeUntil('reindexed', index)
  return { 'first index': first, 'resuming after a kill': resumed, 'rescan without changes': rescan }

  async function timeUntil(event: IndexWorkerEvent['type'], args: IndexWorkerMethods['index']['args']) {
    const client = startClient(programs)
    const started = performance.now()
    let isDone = false
    // Listens before the request is sent, so the event can't be missed even if it comes before the
    // reply.
    const done = client.event(event).then(() => {
      isDone = true
      return performance.now() - started
    })
    await client.ask({ method: 'index', args })
    for (let turn = 0; !isDone && queries.length > 0; turn++) {
      await client.ask(queries[(turn * 7) % queries.length]!)
      await pause(WORKING_INTERVAL_MS)
    }
    const duration = await done
    await client.end()
    return duration
  }
}

async function measureStarts(programs: Programs, root: string) {
  const times = {
    reply: [] as number[],
    counts: [] as number[],
    sweep: [] as number[],
    stats: [] as number[],
  }
  for (let run = 0; run < STARTS; run++) {
    // `reply` below includes the start of its thread, so this baseline does too. The sweep is
    // timed from the reply on, when the thread is already running, so `stats` counts only the
    // work.
    times.counts.push((await measureBaseline(programs, 'counts', DATABASE)).withStart)
    times.stats.push((await measureBaseline(programs, 'stats', root)).work)
    const started = performance.now()
    const client = startClient(programs)
    const { cached } = await client.ask({ method: 'index', args: { root, dbPath: DATABASE } })
    const replied = performance.now()
    // Without a cached index, the times would be those of a build rather than of a start.
    if (!cached) throw new Error('the index was expected to be complete')
    await client.event('reindexed')
    times.reply.push(replied - started)
    times.sweep.push(performance.now() - replied)
    await client.end()
  }
  return medians(times)
}

function medians<Name extends string>(times: Record<Name, number[]>) {
  const names = Object.keys(times) as Name[]
  return Object.fromEntries(names.map((name) => [name, median(times[name])])) as Record<Name, number>
}

/** Returns a baseline's duration in milliseconds, without and with the start of its thread. */
async function measureBaseline({ baselines }: Programs, name: string, path: string) {
  const started = performance.now()
  const thread = new Worker(baselines, { workerData: { name, path } })
  // The baseline posts its duration as its only message. If it throws, the error rejects here and
  // ends the benchmark.
  const work = await new Promise<number>((done, fail) => thread.once('message', done).once('error', fail))
  const withStart = performance.now() - started
  await thread.terminate()
  return { work, withStart }
}

/**
 * Matches replies to requests by their id, so several requests may be open at once. Events carry a
 * `type` instead of an id and go to the listener for that type, if there is one.
 */
function startClient(programs: Programs) {
  const worker = startIndexThread(programs.worker)
  const pending = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  // Holds one listener per type. A second call of `event` for the same type replaces the first,
  // whose promise then never resolves.
  const events = new Map<string, () => void>()
  let lastId = 0
  worker.on('message', (message: IndexWorkerMessage) => {
    if ('type' in message) return events.get(message.type)?.()
    const request = pending.get(message.id)!
    pending.delete(message.id)
    if ('error' in message) request.reject(new Error(message.error))
    else request.resolve(message.result as never)
  })
  const client = {
    ask<M extends keyof IndexWorkerMethods>({
      method,
      args,
    }: {
      method: M
      args: IndexWorkerMethods[M]['args']
    }) {
      return new Promise<IndexWorkerMethods[M]['result']>((resolve, reject) => {
        pending.set(++lastId, { resolve, reject })
        // `method` and `id` come after the arguments, so that an argument of the same name can't
        // replace them.
        worker.postMessage({ ...args, method, id: lastId })
      })
    },
    async time(query: Query) {
      const started = performance.now()
      await client.ask(query)
      return performance.now() - started
    },
    // Cuts the worker off in the middle of its work, unlike `end`, which waits for the reply to
    // `shutdown` first.
    kill: () => worker.terminate(),
    event: (type: IndexWorkerEvent['type']) => new Promise<void>((resolve) => events.set(type, resolve)),
    async end() {
      await client.ask({ method: 'shutdown', args: {} })
      await worker.terminate()
    },
  }
  return client
}

interface Programs {
  worker: string
  baselines: string
}

/**
 * Bundles the programs before anything is measured, so that building them doesn't count.
 * `Programs` names only the two that this code starts itself.
 */
function buildPrograms(): Promise<Programs> {
  return bundlePrograms('index', {
    worker: 'host/aot/index-worker.ts',
    'index-source-worker': 'host/aot/index-source-worker.ts',
    baselines: 'bench/index-baselines.ts',
  })
}
