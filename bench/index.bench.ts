import { closeSync, openSync, readdirSync, readFileSync, readSync, rmSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { Worker } from 'node:worker_threads'
import Database from 'better-sqlite3'
import type { IndexWorkerEvent, IndexWorkerMessage, IndexWorkerMethods } from '../host/aot/index-protocol'
import { type Figure, type Measure, median, percentile, timed } from './figure'
import { metadataFolder } from './metadata-folder'

const DATABASE = resolve('.bench', 'index.db')
const PLAIN_DATABASE = resolve('.bench', 'plain.db')
const STARTS = 7
const TIER_RUNS = 3
/** How many hits the search view asks for. */
const SEARCH_LIMIT = 30
/** Between two questions while the index is being built. */
const QUESTION_INTERVAL_MS = 25

export const measure: Measure = async ({ files }) => {
  const root = await metadataFolder(files)
  const worker = await buildWorker()
  const paths = listFiles(root)
  readAll(paths, Number.POSITIVE_INFINITY)

  // First, while this process holds little else.
  const { megabytes } = await indexFully(worker, root, [])
  const tiers = await measureTiers(worker, root, paths)
  const questions = searches(paths)
  const busy = await indexFully(worker, root, Object.values(questions).flat())
  const { start, sweep } = await measureStarts(worker, root)
  const answers = await measureAnswers(worker, root, questions)

  return [
    {
      name: 'tier 1: the explorer can be used',
      value: tiers.first,
      unit: 'ms',
      limit: { name: 'reading the first 4 KB of every file', value: tiers.heads },
      aim: 4,
    },
    {
      name: 'all tiers',
      value: tiers.all,
      unit: 'ms',
      limit: { name: 'reading every file and its method texts into a full-text table', value: tiers.plain },
      aim: 5,
    },
    {
      name: 'start with an unchanged index, to the first answer',
      value: start,
      unit: 'ms',
      limit: { name: 'a thread that opens it and counts four tables', value: await measurePlainStart() },
      aim: 2,
    },
    {
      name: 'sweep that finds nothing changed',
      value: sweep,
      unit: 'ms',
      limit: {
        name: 'listing and asking for the state of every file',
        value: await timed(() => listFiles(root).forEach((path) => void statSync(path))),
      },
      aim: 2,
    },
    ...answers,
    { name: 'all of these while tiers 2 to 4 run, 95 of 100', value: busy.answer, unit: 'ms', aim: 100 },
    { name: 'memory of the process during a full index', value: megabytes, unit: 'MB', aim: 400 },
  ]
}

type Question = {
  [M in keyof IndexWorkerMethods]: { method: M; args: IndexWorkerMethods[M]['args'] }
}[keyof IndexWorkerMethods]

/** What users ask for: names as they are typed, words and phrases of code, the handlers of an event. */
function searches(paths: string[]): Record<string, Question[]> {
  const names = Array.from({ length: 40 }, (_, index) => {
    const path = paths[Math.floor((index * paths.length) / 40)]!
    return path.slice(path.lastIndexOf('/') + 1, -'.xml'.length)
  })
  const search = (text: string): Question => ({
    method: 'searchQuery',
    args: { search: text, limit: SEARCH_LIMIT },
  })
  const typed = names.flatMap((name) => [3, 5, 8, name.length].map((length) => search(name.slice(0, length))))
  const inside = names.map((name) => search(name.slice(6, 14)))
  const code = ['ttsbegin', 'return null', 'custTable', 'select forupdate', 'super()', 'strFmt(', 'ttsbeg']
  return {
    'element search while typing': [...typed, ...inside, search('insert'), search('validateWrite')],
    'code: search': [...code, ...names].map((text) => search(`code:"${text}"`)),
    'find handlers': names.map((target) => ({ method: 'findEventHandlers', args: { target } })),
  }
}

async function measureAnswers(
  workerFile: string,
  root: string,
  questions: Record<string, Question[]>,
): Promise<Figure[]> {
  const client = startClient(workerFile)
  await client.ask({ method: 'index', args: { root, dbPath: DATABASE } })
  await client.event('reindexed')
  const figures: Figure[] = []
  for (const [name, asked] of Object.entries(questions)) {
    const times: number[] = []
    for (const question of asked) times.push(await client.time(question))
    figures.push({ name: `${name}, 95 of 100`, value: percentile(times, 95), unit: 'ms', aim: 30 })
  }
  await client.end()
  return figures
}

/** Takes turns with the yardsticks, since other programs on the machine come and go. */
async function measureTiers(workerFile: string, root: string, paths: string[]) {
  const times = { first: [] as number[], heads: [] as number[], all: [] as number[], plain: [] as number[] }
  for (let run = 0; run < TIER_RUNS; run++) {
    times.heads.push(clocked(() => readAll(paths, 4096)))
    times.plain.push(clocked(() => indexPlainly(paths)))
    const { firstTier, allTiers } = await indexFully(workerFile, root, [])
    times.first.push(firstTier)
    times.all.push(allTiers)
  }
  return {
    first: median(times.first),
    heads: median(times.heads),
    all: median(times.all),
    plain: median(times.plain),
  }
}

function clocked(work: () => void): number {
  const started = performance.now()
  work()
  return performance.now() - started
}

/** A full index from nothing, with these questions asked in turn as soon as the first tier is done. */
async function indexFully(workerFile: string, root: string, questions: Question[]) {
  let peak = 0
  const memory = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 20)
  const client = startClient(workerFile)
  const started = performance.now()
  await client.ask({
    method: 'index',
    args: { root, dbPath: DATABASE, forceFull: true, earlyReply: true },
  })
  const firstTier = performance.now() - started
  let isDone = false
  const done = client.event('index-tier-complete').then(() => {
    isDone = true
    return performance.now() - started
  })
  const times: number[] = []
  for (let turn = 0; !isDone && questions.length > 0; turn++) {
    times.push(await client.time(questions[(turn * 7) % questions.length]!))
    await new Promise((resolve) => setTimeout(resolve, QUESTION_INTERVAL_MS))
  }
  const allTiers = await done
  clearInterval(memory)
  await client.end()
  return { firstTier, allTiers, megabytes: peak / 2 ** 20, answer: percentile(times, 95) }
}

async function measureStarts(workerFile: string, root: string) {
  const starts: number[] = []
  const sweeps: number[] = []
  for (let run = 0; run < STARTS; run++) {
    const started = performance.now()
    const client = startClient(workerFile)
    const { cached } = await client.ask({ method: 'index', args: { root, dbPath: DATABASE } })
    const answered = performance.now()
    if (!cached) throw new Error('the index was expected to be complete')
    await client.event('reindexed')
    starts.push(answered - started)
    sweeps.push(performance.now() - answered)
    await client.end()
  }
  return { start: median(starts), sweep: median(sweeps) }
}

/** The least that an index in a worker thread can take to give its first answer. */
async function measurePlainStart(): Promise<number> {
  const program = `
    const Database = require('better-sqlite3')
    const db = new Database(${JSON.stringify(DATABASE)})
    const count = (table) => db.prepare('SELECT count(*) AS rows FROM ' + table).get().rows
    require('node:worker_threads').parentPort.postMessage(
      ['files', 'elements', 'methods', 'enum_values'].map(count))`
  const times: number[] = []
  for (let run = 0; run < STARTS; run++) {
    const started = performance.now()
    const worker = new Worker(program, { eval: true })
    await new Promise((resolve) => worker.once('message', resolve))
    times.push(performance.now() - started)
    await worker.terminate()
  }
  return median(times)
}

function startClient(workerFile: string) {
  const worker = new Worker(workerFile)
  const pending = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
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
        worker.postMessage({ ...args, method, id: lastId })
      })
    },
    async time(question: Question) {
      const started = performance.now()
      await client.ask(question)
      return performance.now() - started
    },
    event: (type: IndexWorkerEvent['type']) => new Promise<void>((resolve) => events.set(type, resolve)),
    async end() {
      await client.ask({ method: 'shutdown', args: {} })
      await worker.terminate()
    },
  }
  return client
}

async function buildWorker(): Promise<string> {
  const bundler = pathToFileURL(resolve('scripts', 'bundle.mjs')).href
  const { bundleForNode } = (await import(bundler)) as {
    bundleForNode: (entries: Record<string, string>, outDir: string) => Promise<void>
  }
  const folder = resolve('dist', 'bench', 'index')
  await bundleForNode({ 'index-worker': 'host/aot/index-worker.ts' }, folder)
  return join(folder, 'index-worker.mjs')
}

function listFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`
    return entry.isDirectory() ? listFiles(path) : [path]
  })
}

const buffer = Buffer.alloc(1 << 20)

function readAll(paths: string[], bytes: number) {
  for (const path of paths) {
    const file = openSync(path, 'r')
    readSync(file, buffer, 0, Math.min(bytes, buffer.length), 0)
    closeSync(file)
  }
}

function indexPlainly(paths: string[]) {
  for (const suffix of ['', '-wal', '-shm']) rmSync(PLAIN_DATABASE + suffix, { force: true })
  const db = new Database(PLAIN_DATABASE)
  db.pragma('journal_mode = WAL')
  db.exec(
    "CREATE VIRTUAL TABLE sources USING fts5 (source, content = '', tokenize = \"unicode61 tokenchars '_'\")",
  )
  const insert = db.prepare('INSERT INTO sources (source) VALUES (?)')
  for (let at = 0; at < paths.length; at += 1000) {
    db.transaction(() => {
      for (const path of paths.slice(at, at + 1000)) {
        for (const [, source] of readFileSync(path, 'utf8').matchAll(/<!\[CDATA\[([\s\S]*?)\]\]>/g))
          insert.run(source)
      }
    })()
  }
  db.close()
}
