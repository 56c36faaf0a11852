/*
 * Runs the built index worker on a real thread against temporary metadata folders and checks that
 * searches in source code stay right after a kill, a locked database and a request that fails.
 * `startWorker` joins the thread, its client and a search helper, and collects the events that the
 * worker sends. A test calls `start`, mostly waits for `completed`, then changes files on disk and
 * tells the worker through `indexFiles` or `reindex`.
 */
import { readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test } from 'vitest'
import { builtFile } from '../app-folder'
import { createWorkerClient } from '../workers/worker-client'
import type { IndexWorkerEvent, IndexWorkerMethods } from './index-protocol'
import { startIndexThread } from './index-thread'

const FILES = 1500
const path = (name: string) => `Fleet/Fleet/AxClass/${name}.xml`
const classFile = (name: string, code: string) =>
  `<AxClass><Name>${name}</Name><SourceCode><Methods><Method><Name>run</Name>
<Source><![CDATA[void run() { ${code}; }]]></Source></Method></Methods></SourceCode></AxClass>`

/** The built worker, which indexes source code on a thread of its own. */
function startWorker(root: string, dbPath: string) {
  let isComplete = () => {}
  // The promise runs its callback at once, so `isComplete` is the real resolver before the thread
  // starts. The first of the two events below settles it; later ones change nothing.
  const completed = new Promise<void>((resolve) => (isComplete = resolve))
  const errors: string[] = []
  const thread = startIndexThread(builtFile('index-worker.mjs'))
  const worker = createWorkerClient<IndexWorkerMethods, IndexWorkerEvent>({
    name: 'index worker',
    startThread: () => thread,
    onEvent(event) {
      if (event.type === 'index-tier-complete' || event.type === 'reindexed') isComplete()
      if (event.type === 'reindex-error') errors.push(event.error)
    },
    onFailure() {},
  })
  onTestFinished(() => worker.stop())
  const find = async (code: string) => {
    // The limit is twice the number of files, 3000 for 1500, so an element that is found twice
    // shows up as a duplicate instead of being cut off.
    const { hits } = await worker.request('searchQuery', { search: `code:"${code}"`, limit: 2 * FILES })
    return hits.map(({ element }) => element.name)
  }
  const start = () => worker.request('index', { root, dbPath, earlyReply: true })
  return { worker, thread, find, start, completed, errors }
}

test('code is found as soon as its file is saved, and in all files after the index was killed and resumed', async () => {
  const names = Array.from({ length: FILES }, (_, number) => `Car${number}`)
  const root = tempFolder(
    Object.fromEntries(names.map((name) => [path(name), classFile(name, `call(my${name}Park)`)])),
  )
  const dbPath = join(tempFolder(), 'x.db')
  const killed = startWorker(root, dbPath)
  await killed.start()
  await killed.worker.request('counts')
  // The thread is ended directly and not through `worker.stop()`, so the worker can't finish or
  // close its index first.
  await killed.thread.terminate()

  const { worker, find, start, completed } = startWorker(root, dbPath)
  expect(await start()).toMatchObject({ resumed: true })
  // `completed` isn't awaited before this loop, so a saved file must be findable without waiting
  // for that event. `Car7Gar` is only a part of `newCar7Garage`, so the search also has to match
  // inside a word.
  for (const name of ['Car1400', 'Car7']) {
    writeFileSync(join(root, path(name)), classFile(name, `call(new${name}Garage)`))
    await worker.request('indexFiles', { paths: [path(name)] })
    expect(await find(`${name}Gar`)).toEqual([name])
  }
  // Only the file gets a new name; its content still says `Car8`. Both paths are passed, the old
  // one to be dropped and the new one to be read.
  renameSync(join(root, path('Car8')), join(root, path('Van8')))
  await worker.request('indexFiles', { paths: [path('Car8'), path('Van8')] })
  await completed
  const expected = names.filter((name) => !['Car1400', 'Car7', 'Car8'].includes(name))
  // That makes 1500 - 3 + 1 = 1498 names. `Car8` has to appear exactly once, which fails if the
  // old path is still indexed beside the new one.
  expect((await find('Park)')).sort()).toEqual([...expected, 'Car8'].sort())
  expect(await find('ar1499Pa')).toEqual(['Car1499'])
  expect(readdirSync(join(dbPath, '..')).sort()).toEqual(expect.arrayContaining(['x.db', 'x.source.db']))
})

test('source code that could not be written is indexed once its file is free again', async () => {
  const root = tempFolder({ [path('Car')]: classFile('Car', 'first()') })
  const dbPath = join(tempFolder(), 'x.db')
  const { worker, find, start, completed, errors } = startWorker(root, dbPath)
  await start()
  await completed
  const other = new Database(dbPath.replace('.db', '.source.db'))
  // This takes SQLite's write lock on the source database, so the worker can't write there until
  // the connection closes, which also ends the transaction.
  other.exec('BEGIN IMMEDIATE')
  writeFileSync(join(root, path('Car')), classFile('Car', 'second()'))
  await expect(worker.request('indexFiles', { paths: [path('Car')] })).rejects.toThrow('database is locked')
  // The search still answers while the new code is missing, but marks its result as partial.
  expect(await worker.request('searchQuery', { search: 'code:second' })).toMatchObject({ partial: true })
  other.close()
  await worker.request('reindex')
  expect(await find('second()')).toEqual(['Car'])
  expect(errors).toEqual([])
})

test('a rescan completes after a request that failed half way', async () => {
  const root = tempFolder({ [path('Car')]: classFile('Car', 'first()') })
  const { worker, find, start, completed } = startWorker(root, join(tempFolder(), 'x.db'))
  await start()
  await completed
  writeFileSync(join(root, path('Car')), classFile('Car', 'second()'))
  // The number makes the request fail although its first path is valid. The rescan must then still
  // count `Car` as changed, hence `reindexed: 1`.
  const paths = [path('Car'), 0 as unknown as string]
  await expect(worker.request('indexFiles', { paths })).rejects.toThrow()
  expect(await worker.request('reindex')).toMatchObject({ reindexed: 1 })
  expect(await find('second()')).toEqual(['Car'])
})
