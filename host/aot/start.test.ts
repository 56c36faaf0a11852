/*
 * Tests the index service together with its page channels, using real files and databases but no
 * real thread. `startAot` runs the worker's request handler in the test's own thread behind an
 * event emitter and records each request that the service sends. The tests point the service at a
 * temporary root, change files or break something, then compare the replies to pages, the recorded
 * requests, the log and the status.
 */
import { EventEmitter } from 'node:events'
import { renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import Database from 'better-sqlite3'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import type { WorkerThread } from '../workers/worker-client'
import type { WorkerRequest } from '../workers/worker-messages'
import { createIndexRequests } from './index-requests'
import { SUPERSEDED } from './root-switch'
import { startAotService } from './start'

/**
 * Vitest moves `vi.mock` above the imports, so the state that the mock reads has to be created by
 * `vi.hoisted`, which is moved up as well.
 */
const disk = vi.hoisted(() => ({ hasRoom: false }))
// The free space of the real disk plays no part: the service is told whatever `hasRoom` holds at
// the moment it asks.
vi.mock('./free-space', () => ({ watchFreeSpace: () => () => disk.hasRoom }))

/**
 * Returns a map from path to content, so several elements can be merged into one folder.
 * `element('AxTable', 'Car')` gives `Fleet/Fleet/AxTable/Car.xml`.
 */
const element = (type: string, name: string) => ({
  [`Fleet/Fleet/${type}/${name}.xml`]: `<${type}><Name>${name}</Name></${type}>`,
})
const at = (root: string) => ({ root, configId: null })

/** The service with its worker in this thread. */
function startAot(dataFolder = tempFolder(), earlyReply?: boolean) {
  // Holds the requests of every thread that this service starts, in the order they were sent, so
  // the counts below go on after a crash.
  const sent: WorkerRequest[] = []
  let thread: EventEmitter | undefined
  const startThread = () => {
    const events = new EventEmitter()
    const requests = createIndexRequests({
      // Messages arrive in a later turn of the event loop and as copies, as they do between real
      // threads. Code that relies on an immediate reply or on a shared object would fail here too.
      post: (message) => setImmediate(() => events.emit('message', structuredClone(message))),
      end() {},
    })
    // Kept for `crash`, which has to hit the newest thread after a restart.
    thread = events
    // The database of a real thread is closed with it.
    events.on('error', () => requests.receive({ id: 0, method: 'shutdown' }))
    return Object.assign(events, {
      postMessage(request: WorkerRequest) {
        sent.push(request)
        // The test's `earlyReply` replaces the one in the request even when it is undefined, so a
        // test gets an early reply only if it asks for one.
        setImmediate(() => requests.receive(structuredClone({ ...request, earlyReply })))
      },
      terminate: async () => 0,
    }) as unknown as WorkerThread
  }
  vi.spyOn(console, 'log').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  const host = testHost({}, { dataFolder })
  const notifyIndexReady = vi.fn()
  const noteDeleted = vi.fn()
  const aot = startAotService(host, { notifyIndexReady, noteDeleted, startThread })
  onTestFinished(() => aot.stop())
  return {
    ...host,
    aot,
    notifyIndexReady,
    noteDeleted,
    roots: () => sent.filter(({ method }) => method === 'index').map(({ root }) => root),
    rescans: () => sent.filter(({ method }) => method === 'reindex').length,
    rescannedPackages: () =>
      sent.flatMap((request) => (request.method === 'reindex' ? [request.packages] : [])),
    sentMethods: (name: string) => sent.filter(({ method }) => method === name).length,
    // Cuts the time off each line, which is nine characters long with its space, so that the lines
    // can be compared.
    log: () => host.status.logTail('aot').map((line) => line.slice('HH:MM:SS '.length)),
    crash: () => thread!.emit('error', new Error('out of memory')),
  }
}

test('requests for a rescan that come during one share the next, which finds what changed meanwhile', async () => {
  const { aot, rescans } = startAot()
  const root = tempFolder(element('AxTable', 'Car'))
  await aot.setAotRoot(at(root))
  const first = aot.reindexAot()
  // The first rescan has to be under way before the file is written. Otherwise the later calls
  // could join it, and one request would do for all.
  await vi.waitFor(() => expect(rescans()).toBe(1))
  writeFileSync(join(root, 'Fleet/Fleet/AxTable/Van.xml'), '<AxTable><Name>Van</Name></AxTable>')
  // The three later calls share one request, which makes two in total.
  await Promise.all([first, aot.reindexAot(), aot.reindexAot(), aot.reindexAot()])
  expect(rescans()).toBe(2)
  expect(await aot.aotIndexRequest('findElements', { name: 'Van' })).not.toEqual([])
})

test('a rescan that ends because another root is opened does not fail', async () => {
  const { aot, rescans } = startAot()
  await aot.setAotRoot(at(tempFolder(element('AxTable', 'Car'))))
  const rescan = aot.reindexAot()
  // Waits through microtasks only. The worker gets its message by `setImmediate`, so the rescan
  // has been sent but not answered when the other root is opened.
  for (let tick = 0; tick < 10 && rescans() === 0; tick++) await Promise.resolve()
  expect(rescans()).toBe(1)
  await Promise.all([rescan, aot.setAotRoot(at(tempFolder()))])
})

test('packages that change in quick succession share a rescan', async () => {
  const { aot, rescannedPackages } = startAot()
  await aot.setAotRoot(at(tempFolder(element('AxTable', 'Car'))))
  // The four calls lead to one request, which names each package once, in the order of its first
  // mention.
  await Promise.all(['Fleet', 'Fleet', 'Suite', 'Fleet'].map((name) => aot.reindexPackages([name])))
  expect(rescannedPackages()).toEqual([['Fleet', 'Suite']])
})

test('what changes during the first scan is indexed after it', async () => {
  const { aot, rescannedPackages, sentMethods } = startAot()
  const indexing = aot.setAotRoot(at(tempFolder(element('AxTable', 'Car'))))
  // Both calls return while the first scan is still running and nothing has been sent for them.
  // What they ask for goes out after the scan, as one request each.
  await Promise.all([aot.reindexPackages(['Fleet']), aot.reindexChanged(['Fleet/Fleet/AxTable/Car.xml'])])
  expect([rescannedPackages(), sentMethods('indexFiles')]).toEqual([[], 0])
  await indexing
  await expect.poll(() => [rescannedPackages(), sentMethods('indexFiles')]).toEqual([[['Fleet']], 1])
})

test('a search does not wait for the many files that another program has changed', async () => {
  const { aot, request, sentMethods } = startAot()
  const names = Array.from({ length: 100 }, (_, at) => `Car${at}`)
  const root = tempFolder(Object.assign({}, ...names.map((name) => element('AxTable', name))))
  await aot.setAotRoot(at(root))
  const paths = names.map((name) => `Fleet/Fleet/AxTable/${name}.xml`)
  for (const path of paths) writeFileSync(join(root, path), '<AxTable><Name>Van</Name></AxTable>')
  // Each call names the same 100 files. The paths are split over 20 requests, and the search is
  // answered when just one of them has been sent, so it gets its turn between two parts.
  const updates = Promise.all([aot.reindexChanged(paths), aot.reindexChanged(paths)])
  await request('aot:searchQuery', 'Car')
  const before = sentMethods('indexFiles')
  await updates
  expect([before, sentMethods('indexFiles')]).toEqual([1, 20])
  expect(await aot.aotIndexRequest('findElements', { name: 'Van' })).not.toEqual([])
})

test('requests return empty results until the index is ready', async () => {
  const { aot, request, pushes } = startAot()
  const root = tempFolder({
    ...element('AxTable', 'Car'),
    'Fleet/Descriptor/Fleet.xml': '',
    'bin/x/y.xml': '',
  })
  // The link leads nowhere, so `Gone` must not appear among the models. Neither must `bin`, nor
  // the `Descriptor` folder inside the package.
  symlinkSync(join(root, 'nowhere'), join(root, 'Gone'), 'junction')
  const indexing = aot.setAotRoot(at(root))
  // All are sent at once, because indexing goes on while the test waits for a response.
  const replies = Promise.all([
    request('aot:summary'),
    request('aot:elements', {}),
    request('aot:searchQuery', 'Car'),
    request('aot:searchSources', 'Car'),
    request('aot:listModels'),
  ])
  // Code in the host gets an error when it asks too early, while the pages above get empty
  // results.
  await expect(aot.aotIndexRequest('elements')).rejects.toThrow('index not ready')
  expect(await replies).toEqual([
    { ready: false, root, modelTypes: [] },
    { ready: false, elements: [] },
    { hits: [], partial: true },
    { hits: [], partial: true },
    [{ name: 'Fleet', modules: ['Fleet'] }],
  ])

  const stats = await indexing
  expect(pushes).toContainEqual(['aot:indexed', JSON.parse(JSON.stringify(stats))])
  expect(await request('aot:searchQuery', 'Car')).toMatchObject({ hits: [{}], partial: false })
  expect(await request('aot:readFile', 'Fleet/Fleet/AxTable/Car.xml')).toContain('<Name>Car')
  // The first two paths contain `..`, which is refused even within a name such as `a..b.xml`. The
  // absolute path has none and has to be stopped when it is resolved against the root.
  for (const path of ['../x.xml', 'Fleet/a..b.xml', '/etc/hosts']) {
    await expect(request('aot:readFile', path), path).rejects.toThrow(/invalid path|escapes/)
  }
})

test('after a restart the index is loaded from its database, and changes on disk are broadcast', async () => {
  const dataFolder = tempFolder()
  const root = tempFolder(element('AxTable', 'Car'))
  // The link points to itself, so the file is listed but can't be read. It still counts as an
  // element, which is why the log says 2 and names the file in a line of its own.
  symlinkSync('Loop.xml', join(root, 'Fleet/Fleet/AxTable/Loop.xml'), 'junction')
  const first = startAot(dataFolder)
  await first.aot.setAotRoot(at(root))
  expect(first.log()).toEqual([
    `indexing started: ${root}`,
    'tier 1/4: elements',
    'tier 2/4: methods',
    'tier 3/4: names',
    'tier 4/4: sources',
    expect.stringMatching(/^index persisted to .* \(\d+\.\d MB\)$/),
    'indexed 2 elements (0 methods)',
    expect.stringMatching(/^not indexed, since unreadable: too many.*Loop\.xml$/),
  ])
  await first.aot.stop()

  // Written while no service is running, so only a comparison with the disk can find it.
  writeFileSync(join(root, 'Fleet/Fleet/AxTable/Van.xml'), '<AxTable><Name>Van</Name></AxTable>')
  const second = startAot(dataFolder)
  await second.aot.setAotRoot(at(root))
  // `setAotRoot` returns with the 2 elements from the database. `Van` is found by the work in the
  // background, whose end is pushed to the pages.
  await second.aot.whenBackgroundIdle()
  expect(second.log()).toContain('loaded 2 elements from cache')
  expect(second.pushes.at(-1)).toEqual(['aot:indexed', { background: true }])

  removePathSync(join(root, 'Fleet/Fleet/AxTable/Van.xml'))
  await second.aot.reindexAot()
  // The nesting stands for one call with one argument, a list that holds one path.
  expect(second.noteDeleted.mock.calls).toEqual([[[join(root, 'Fleet/Fleet/AxTable/Van.xml')]]])
})

test('reading a deleted file removes it from the index, unless the whole root is missing', async () => {
  const { aot, request, pushes, status } = startAot()
  const root = tempFolder({ ...element('AxTable', 'Car'), ...element('AxTable', 'Van') })
  const read = (name: string) => request('aot:readFile', `Fleet/Fleet/AxTable/${name}.xml`)
  await aot.setAotRoot(at(root))
  removePathSync(join(root, 'Fleet/Fleet/AxTable/Car.xml'))
  await expect(read('Car')).rejects.toThrow('the file is gone')
  expect(pushes.at(-1)).toEqual(['aot:indexed', { background: true }])
  // The count in the status follows a little later than the push, so it is polled.
  await expect.poll(() => status.snapshot().aot.elements, { timeout: 5000 }).toBe(1)

  // With the whole root gone, a missing file says nothing about that file, so `Van` has to stay in
  // the index. The folder is moved back when the test ends, even if it fails.
  renameSync(root, `${root}-away`)
  onTestFinished(() => renameSync(`${root}-away`, root))
  await expect(read('Van')).rejects.toThrow(`the metadata folder ${root} is not there`)
  expect(await request('aot:elements')).toMatchObject({ elements: [{ name: 'Van' }] })
})

test('the second of two quick root switches wins', async () => {
  const { aot, roots } = startAot()
  const [a, b] = [tempFolder(element('AxTable', 'A')), tempFolder(element('AxTable', 'B'))]
  // The second call is made without waiting for the first. The worker gets a request for both
  // roots, but only the second may become ready.
  const first = aot.setAotRoot(at(a))
  const second = aot.setAotRoot(at(b))
  await expect(first).rejects.toThrow(SUPERSEDED)
  expect(aot.isReady()).toBe(false)
  await second
  expect((await aot.aotIndexRequest('elements')).elements.map(({ name }) => name)).toEqual(['B'])
  expect(roots()).toEqual([a, b])
})

test('work that began in another root goes on with the index of that root', async () => {
  const { aot, openContext, sentMethods } = startAot()
  async function open(root: string) {
    openContext.replace({ metadata: { ...at(root), source: 'profile', unavailableReason: null } })
    await aot.setAotRoot(at(root))
  }
  const find = async () => (await aot.aotIndexRequest('elements')).elements.map(({ name }) => name)
  await open(tempFolder(element('AxTable', 'A')))
  // `keep` holds on to the context in which the work began. Although `B` is opened halfway, the
  // search inside still finds `A`, and the request to index a file of `B` isn't sent to the
  // worker.
  const found = await openContext.keep(async () => {
    await open(tempFolder(element('AxTable', 'B')))
    await aot.reindexFiles(['Fleet/Fleet/AxTable/B.xml'])
    return find()
  })
  expect([found, await find(), sentMethods('indexFiles')]).toEqual([['A'], ['B'], 0])
})

test('a crashed worker is restarted once, not in a loop', async () => {
  const { aot, request, log, crash, status } = startAot()
  await aot.setAotRoot(at(tempFolder(element('AxTable', 'Car'))))
  crash()
  // Straight after the crash the page gets an empty result instead of an error, while the service
  // starts a new worker by itself.
  expect(await request('aot:elements')).toEqual({ ready: false, elements: [] })
  await aot.whenBackgroundIdle()
  expect(log()).toContain('error: index worker failed: out of memory')
  await expect.poll(aot.isReady).toBe(true)

  // After the second crash the index stays down and the summary gives the reason. Only the
  // explicit request for a rescan below starts it again.
  crash()
  expect(await request('aot:summary')).toMatchObject({
    ready: false,
    error: 'index worker failed: out of memory',
  })
  expect(status.snapshot().aot).toMatchObject({ ready: false, indexing: false, progress: null })
  await request('aot:reindex')
  expect(await request('aot:elements')).toMatchObject({ ready: true, elements: [{ name: 'Car' }] })
})

test.each(['a retry', 'free space'])(
  'a full disk is reported, and indexing resumes after %s',
  async (trigger) => {
    // Only intervals are faked, so the test decides when they fire. `setImmediate` stays real,
    // because the messages of the worker in this thread depend on it.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    disk.hasRoom = false
    // The spy still calls the real method. It is there to get hold of the worker's own database
    // connection, on which the page limit has to be set.
    const pragma = vi.spyOn(Database.prototype, 'pragma')
    onTestFinished(() => pragma.mockRestore())
    const { aot, request, status } = startAot(tempFolder(), true)
    const methods = '<Method><Name>run</Name><Source><![CDATA[ttsbegin;]]></Source></Method>'.repeat(2000)
    const indexing = aot.setAotRoot(
      at(tempFolder({ 'A/A/AxClass/Car.xml': `<AxClass>${methods}</AxClass>` })),
    )
    while (pragma.mock.contexts.length === 0) await new Promise(setImmediate)
    const db = pragma.mock.contexts[0] as Database.Database
    // SQLite raises this to the current size, which has room for tier 1 but not for the methods.
    db.pragma('max_page_count = 1')
    await indexing
    await aot.whenBackgroundIdle()
    const error = 'database or disk is full'
    // The intervals fire once while there is no room, which must not clear the failure or start
    // the indexing again.
    vi.runOnlyPendingTimers()
    expect(status.snapshot().aot).toMatchObject({ ready: true, failure: error })
    // The elements of tier 1 stay usable: the summary is ready and counts the one class, with the
    // error beside it.
    expect(await request('aot:summary')).toMatchObject({ ready: true, error, modelTypes: [{ count: 1 }] })

    // From here the database can grow again, but the service doesn't know that until one of the
    // two triggers tells it.
    db.pragma('max_page_count = 100000')
    if (trigger === 'a retry') await request('aot:reindex')
    else {
      disk.hasRoom = true
      vi.runOnlyPendingTimers()
    }
    // The retry goes on in the background, so the loop waits until the status counts methods. The
    // file holds the same method 2000 times, and each copy counts.
    while (status.snapshot().aot.methods === 0) await new Promise(setImmediate)
    expect(status.snapshot().aot).toMatchObject({ methods: 2000, failure: undefined })
    expect(await request('aot:summary')).not.toHaveProperty('error')
    expect(await request('aot:searchQuery', 'code:ttsbegin', 1)).toMatchObject({ hits: [{}], partial: false })
  },
)

test('a root that cannot be indexed is logged and reported in the summary', async () => {
  const { aot, request, log } = startAot()
  // The folder `later` doesn't exist, so the first listing of the root already fails.
  const root = join(tempFolder(), 'later')
  await expect(aot.setAotRoot(at(root))).rejects.toThrow('cannot list the metadata root')
  expect(log().at(-1)).toContain('error: cannot list the metadata root')
  expect(await request('aot:summary')).toMatchObject({ ready: false, error: expect.stringContaining(root) })
})

test('elements of one name are distinguished by type, and a table comes before its form', async () => {
  const { aot } = startAot()
  // The table comes last in this list, so it can't win the lookup just by being written first.
  const types = ['AxMenuItemDisplay', 'AxForm', 'AxTable']
  const root = tempFolder(Object.assign({}, ...types.map((type) => element(type, 'CustTable'))))
  await aot.setAotRoot(at(root))
  // Names and types match in any case, but only as a whole: `Cust` isn't enough for `CustTable`
  // and leaves an empty place. The results keep the order of the queries.
  const queries = [{ name: 'custtable' }, { name: 'CustTable', type: 'axForm' }, { name: 'Cust' }]
  const { elements } = await aot.aotIndexRequest('lookup', { queries })
  expect(elements.map((row) => row?.type)).toEqual(['AxTable', 'AxForm', undefined])
})

test('a root that cannot be listed has no models, and the reason is logged', async () => {
  const { aot, request, log } = startAot()
  const root = join(tempFolder(), 'missing')
  // The failure of the index is expected and ignored here. The last line of the log then comes
  // from listing the models, which reads the disk by itself.
  await aot.setAotRoot(at(root)).catch(() => {})
  expect(await request('aot:listModels')).toEqual([])
  expect(log().at(-1)).toContain(`cannot list ${root}: no such`)
})

test('the language server is notified of an index that succeeds on retry', async () => {
  const { aot, request, notifyIndexReady } = startAot()
  const root = join(tempFolder(), 'late')
  await expect(aot.setAotRoot(at(root))).rejects.toThrow()
  // The folder appears only after the first attempt has failed, so the notification can only come
  // from the retry.
  renameSync(tempFolder(element('AxTable', 'Car')), root)
  await request('aot:reindex')
  expect(notifyIndexReady).toHaveBeenCalledWith(aot.currentIndexDbPath())
})
