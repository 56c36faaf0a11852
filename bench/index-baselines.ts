// Baselines for the index benchmark. `measureBaseline` runs each in a new thread, like the index worker, because
// JIT-compiled code would be twice as fast on a small folder.
import { closeSync, openSync, readdirSync, readFileSync, readSync, statSync } from 'node:fs'
import { resolve } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { removePathSync } from '@tarn-forge/common/remove-path'
import Database from 'better-sqlite3'

const PLAIN_DATABASE = resolve('.bench', 'plain.db')

const baselines = {
  /** Opens every file and reads its first 4 KB. */
  heads: (root: string) => readAll(listFiles(root), 4096),
  /** Reads every file completely. */
  contents: (root: string) => listFiles(root).forEach((path) => void readFileSync(path)),
  /** Reads every file and inserts its method sources into an empty full-text table. */
  sources: (root: string) => indexPlainly(listFiles(root)),
  /** Lists every file and calls `stat` on it. */
  stats: (root: string) => listFiles(root).forEach((path) => void statSync(path)),
  /** Opens a database and counts four tables. */
  counts(database: string) {
    const db = new Database(database)
    for (const table of ['files', 'elements', 'methods', 'enum_values']) {
      db.prepare(`SELECT count(*) FROM ${table}`).get()
    }
  },
}

const { name, path } = workerData as { name: keyof typeof baselines; path: string }
const started = performance.now()
baselines[name](path)
parentPort?.postMessage(performance.now() - started)

function listFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`
    return entry.isDirectory() ? listFiles(path) : [path]
  })
}

function readAll(paths: string[], bytes: number) {
  const buffer = Buffer.alloc(Math.min(bytes, 1 << 20))
  for (const path of paths) {
    const file = openSync(path, 'r')
    readSync(file, buffer, 0, buffer.length, 0)
    closeSync(file)
  }
}

function indexPlainly(paths: string[]) {
  for (const suffix of ['', '-wal', '-shm']) removePathSync(PLAIN_DATABASE + suffix)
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
