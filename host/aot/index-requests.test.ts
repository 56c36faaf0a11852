/*
 * Drives the index worker's request handling directly, without a thread, against real temporary
 * folders and SQLite databases. `startRequests` plays the host: it numbers each request, settles
 * its promise when the reply with that id is posted, and records the events that arrive in
 * between. Tests that need a restart shut one instance down and start another with the same
 * `dbPath`, so that only what is on disk carries over.
 */
import { EventEmitter, once } from 'node:events'
import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { openIndexForReading, readFingerprint } from '@tarn-forge/metadata-index'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { IndexWorkerEvent, IndexWorkerMessage, IndexWorkerMethods } from './index-protocol'
import { createIndexRequests } from './index-requests'

/**
 * Each class has one method, whose source contains `ttsbegin`. The tests rely on this: the method
 * count equals the number of files once the sources are indexed, and `code:ttsbegin` finds every
 * class.
 */
const classFile = (name: string) =>
  `<AxClass><Name>${name}</Name><SourceCode><Methods><Method><Name>run</Name>
<Source><![CDATA[void run() { ttsbegin; }]]></Source></Method></Methods></SourceCode></AxClass>`
const rootWith = (...names: string[]) =>
  tempFolder(Object.fromEntries(names.map((name) => [`Fleet/Fleet/AxClass/${name}.xml`, classFile(name)])))

function startRequests(
  options: { removeFile?: () => void; onEvent?: (event: IndexWorkerEvent) => void } = {},
) {
  const events: IndexWorkerEvent[] = []
  const pending = new Map<number, { resolve: (result: never) => void; reject: (error: Error) => void }>()
  const emitter = new EventEmitter()
  const end = vi.fn()
  let lastId = 0
  const requests = createIndexRequests({
    end,
    removeFile: options.removeFile,
    // A message with a `type` is an event; all others are replies, which carry the id of their
    // request.
    post(message: IndexWorkerMessage) {
      if ('type' in message) {
        // The event is stored before it is emitted, because `event` searches the stored ones as
        // soon as the emitter wakes it. `onEvent` runs within the call of `post`, so it sees the
        // state of the database at the moment of posting.
        events.push(message)
        emitter.emit(message.type)
        options.onEvent?.(message)
      } else if ('error' in message) pending.get(message.id)?.reject(new Error(message.error))
      else pending.get(message.id)?.resolve(message.result as never)
    },
  })
  const ask = <M extends keyof IndexWorkerMethods>(method: M, args?: IndexWorkerMethods[M]['args']) =>
    new Promise<IndexWorkerMethods[M]['result']>((resolve, reject) => {
      // Registered before the request is sent, so that even an immediate reply finds its entry.
      pending.set(++lastId, { resolve, reject })
      void requests.receive({ ...args, id: lastId, method })
    })
  onTestFinished(() => void ask('shutdown'))
  return {
    ask,
    end,
    // Progress events are left out, so that tests can compare the complete list of the others.
    types: () => events.map(({ type }) => type).filter((type) => type !== 'progress'),
    // Returns the first event of this type, even if it came before the call, and otherwise waits
    // for one. It can't be used to wait for a second event of the same type.
    async event<T extends IndexWorkerEvent['type']>(type: T) {
      const find = () => events.find((event) => event.type === type)
      if (!find()) await once(emitter, type)
      return find() as Extract<IndexWorkerEvent, { type: T }>
    },
    async elements() {
      return (await ask('elements')).elements.map(({ name }) => name)
    },
  }
}

test('requests before the first index return empty results or errors', async () => {
  const { ask } = startRequests()
  const empty = { ready: false, root: '', tier4Complete: false, modelTypes: [], models: [] }
  expect(await ask('summary')).toEqual(empty)
  expect(await ask('modelGraph')).toEqual({ ready: false, models: [], references: [] })
  expect(await ask('elements')).toEqual({ ready: false, elements: [] })
  for (const method of ['reindex', 'searchQuery', 'delegates', 'tests', 'indexFiles'] as const) {
    await expect(ask(method), method).rejects.toThrow('not indexed yet')
  }
  await expect(ask('index', { root: '' })).rejects.toThrow('index needs root')
  // Every plain object inherits `toString`, so looking up the method name without care would find
  // a function here instead of failing.
  await expect(ask('toString' as 'reindex')).rejects.toThrow('unknown method toString')
})

test('a file that was replaced by one of the same size and time is indexed again', async () => {
  const root = rootWith('Car')
  const path = 'Fleet/Fleet/AxClass/Car.xml'
  const dbPath = join(tempFolder(), 'x.db')
  const { ask } = startRequests()
  const time = new Date()
  // Both words have eight letters and the time is set back after each write, so neither size nor
  // modification time reveals the second version.
  const write = (text: string) => {
    writeFileSync(join(root, path), text)
    utimesSync(join(root, path), time, time)
  }
  write(classFile('Car'))
  await ask('index', { root, dbPath })
  write(classFile('Car').replace('ttsbegin', 'ttsabort'))
  await ask('indexFiles', { paths: [path], onlyChanged: true })
  expect(await ask('searchQuery', { search: 'code:ttsabort' })).toMatchObject({ hits: [{ via: 'code' }] })
})

test('a small root gets its reply after all tiers, and is loaded from its database afterwards', async () => {
  const root = rootWith('Car', 'Van')
  const dbPath = join(tempFolder(), 'aot-index', 'x.db')
  const first = startRequests()
  const counts = { files: 2, elements: 2, methods: 2, enumValues: 0, dbPath, durationMs: expect.any(Number) }
  expect(await first.ask('index', { root, dbPath })).toEqual({
    ...counts,
    cached: false,
    partial: false,
    resumed: false,
  })
  // There is no completion event, since the reply itself already covers all tiers.
  expect(first.types()).toEqual(['index-persisted'])
  expect(await first.ask('searchQuery', { search: 'code:ttsbegin' })).toMatchObject({
    hits: [{ via: 'code' }, {}],
    partial: false,
  })
  // `total` counts the paths passed in, `indexed` only those that were indexed; `x.txt` is no
  // metadata file, which gives 1 of 2.
  expect(await first.ask('indexFiles', { paths: ['Fleet/Fleet/AxClass/Car.xml', 'x.txt'] })).toEqual({
    indexed: 1,
    total: 2,
  })
  expect(await first.ask('indexFiles')).toEqual({ indexed: 0, total: 0 })
  expect(await first.ask('shutdown')).toEqual({ closed: true })
  expect(first.end).toHaveBeenCalled()

  writeFileSync(join(root, 'Fleet/Fleet/AxClass/Bus.xml'), classFile('Bus'))
  const second = startRequests()
  // The reply still has the stored counts of two files. The new `Bus` is found only by the sweep
  // that follows, which skips the two unchanged files.
  expect(await second.ask('index', { root, dbPath })).toEqual({ ...counts, cached: true })
  expect(await second.event('reindexed')).toMatchObject({ reindexed: 1, removed: [], skipped: 2 })
  expect(await second.elements()).toEqual(['Bus', 'Car', 'Van'])
})

test('an early reply follows tier 1, and the fingerprint is written before the completion event', async () => {
  const dbPath = join(tempFolder(), 'x.db')
  const root = rootWith('Car')
  let rootInEvent: string | null = null
  const { ask, event, types } = startRequests({
    // Opens a second connection inside the event handler, as another process might do on being
    // told that the index is complete. If the fingerprint were written after the event,
    // `rootInEvent` wouldn't be the root.
    onEvent({ type }) {
      if (type !== 'index-tier-complete') return
      const reader = openIndexForReading(dbPath)
      rootInEvent = readFingerprint(reader).root
      reader.close()
    },
  })
  const stats = await ask('index', { root, dbPath, earlyReply: true })
  // Tier 1 records the elements but not their methods, so the count is 0 here and 1 in the
  // completion event.
  expect(stats).toMatchObject({ elements: 1, methods: 0, partial: true, tier: 1 })
  expect(await ask('searchQuery', { search: 'Car' })).toMatchObject({ hits: [{}], partial: true })
  expect(await event('index-tier-complete')).toMatchObject({ tier: 4, converged: true, methods: 1 })
  expect(rootInEvent).toBe(root)
  expect(types()).toEqual(['index-tier-complete', 'index-persisted'])
  expect(await ask('searchQuery', { search: 'Car' })).toMatchObject({ partial: false })
})

test('a newer root cancels the previous run without a reply or events', async () => {
  const { ask, elements, types } = startRequests()
  const replied = vi.fn()
  // One mock serves for both outcomes, so a rejection would be noticed as well as a result.
  void ask('index', { root: rootWith('Old'), earlyReply: true }).then(replied, replied)
  await ask('index', { root: rootWith('New') })
  expect(await elements()).toEqual(['New'])
  await ask('reindex') // Takes several turns of the event loop; the old run would continue in the next one.
  expect(replied).not.toHaveBeenCalled()
  // Without a `dbPath` the index stays in memory, so the new run sends no `index-persisted` either
  // and the list must be empty.
  expect(types()).toEqual([])
})

test('an interrupted index is continued for its own root only', async () => {
  const dbPath = join(tempFolder(), 'x.db')
  const root = rootWith('Car')
  const interrupted = startRequests()
  expect(await interrupted.ask('index', { root, dbPath, stopAfterTier: 2 })).toMatchObject({ partial: true })
  await interrupted.ask('shutdown')

  const next = startRequests()
  // Stopping after tier 3 is enough to get the methods, and leaves the database incomplete for the
  // next step, which opens it with another root.
  expect(await next.ask('index', { root, dbPath, stopAfterTier: 3 })).toMatchObject({
    resumed: true,
    methods: 1,
  })
  expect(next.types()).toEqual(['index-resumed'])
  await next.ask('shutdown')

  const other = startRequests()
  expect(await other.ask('index', { root: rootWith('Van'), dbPath })).toMatchObject({ resumed: false })
  expect(await other.event('reindex-error')).toMatchObject({
    error: `fingerprint mismatch in ${dbPath}, rebuilding`,
  })
  expect(await other.elements()).toEqual(['Van'])
})

test('a forced run starts from nothing, even when the old database cannot be deleted', async () => {
  const dbPath = join(tempFolder(), 'x.db')
  const first = startRequests()
  await first.ask('index', { root: rootWith('Old'), dbPath })
  await first.ask('shutdown')
  const root = rootWith('New')
  const forced = startRequests({
    // Simulates a file that another program holds open. The run must then empty the existing
    // database, or `Old` would still be among the elements.
    removeFile() {
      throw new Error('EBUSY: resource busy or locked')
    },
  })
  await forced.ask('index', { root, dbPath, forceFull: true })
  expect(await forced.elements()).toEqual(['New'])
  const reader = openIndexForReading(dbPath)
  expect(readFingerprint(reader).root).toBe(root)
  reader.close()
})

test('a damaged database is rebuilt, whether it is detected on opening or during a query', async () => {
  const dbPath = join(
    tempFolder({ 'x.db': 'no database, but long enough to have a header'.repeat(9) }),
    'x.db',
  )
  const root = rootWith('Car')
  const first = startRequests()
  await first.ask('index', { root, dbPath })
  expect((await first.event('reindex-error')).error).toMatch(
    /^cache attach failed for .*x\.db: .* — rebuilding$/,
  )
  await first.ask('shutdown')

  // The source text has its own database beside the main one. `unsafeMode` is needed because
  // SQLite can otherwise refuse direct writes to the internal tables of a full-text index.
  const db = new Database(dbPath.replace('.db', '.source.db')).unsafeMode()
  db.exec("UPDATE source_words_data SET block = x'ffffffffffffffffff'")
  db.close()
  const second = startRequests()
  // Attaching doesn't notice the damage, so the index counts as cached. Only the first search
  // reads the broken blocks; it returns the error and sets off the rebuild that the completion
  // event ends.
  expect(await second.ask('index', { root, dbPath })).toMatchObject({ cached: true })
  const search = () => second.ask('searchQuery', { search: 'code:ttsbegin' })
  expect((await search()).error).toContain('corrupt')
  expect(await second.event('index-tier-complete')).toMatchObject({ converged: true })
  expect(await search()).toMatchObject({ hits: [{}], partial: false })
})

test('indexing waits for another program that has the database locked', async () => {
  // Only intervals are faked, so the remaining indexing work runs in real time while the retry
  // waits until the test triggers it.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const dbPath = join(tempFolder(), 'x.db')
  const { ask, event } = startRequests()
  await ask('index', { root: rootWith('Car'), dbPath, earlyReply: true })
  const other = new Database(dbPath)
  // `BEGIN IMMEDIATE` takes the write lock at once, without changing anything. The early reply
  // makes this possible while later tiers still have to write.
  other.exec('BEGIN IMMEDIATE')
  expect(await event('reindex-error')).toMatchObject({ error: 'database is locked' })
  other.close()
  // Must come after `close`, which releases the lock; an earlier retry would meet the same error.
  vi.runOnlyPendingTimers()
  expect(await event('index-tier-complete')).toMatchObject({ converged: true, methods: 1 })
})

test('a root that cannot be listed is an error', async () => {
  const { ask } = startRequests()
  const root = rootWith('Car')
  // The folder is created and then removed, so the path is well formed but missing. That must be
  // reported, not taken for a root without elements.
  removePathSync(root)
  await expect(ask('index', { root })).rejects.toThrow(`cannot list the metadata root ${root}`)
})
