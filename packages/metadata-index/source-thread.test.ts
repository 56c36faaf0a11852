/*
 * Tests the queueing side and the serving side of the indexer separately, without starting a
 * thread. In the first two tests, `setUp` captures the port that a thread would get, reads the
 * batches from it and answers by hand. The last test runs `serveSourceThread` on the test's own
 * thread against a real file.
 */
import { EventEmitter, once } from 'node:events'
import { join } from 'node:path'
import { MessageChannel, receiveMessageOnPort } from 'node:worker_threads'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { serveSourceThread } from './serve-source-thread'
import { createThreadIndexer, type SourceThreadData, type SourceThreadMessage } from './source-thread'
import { openIndex } from './store'

const file = (id: number, isEscaped = false) => ({ id, path: `/${id}.xml`, isEscaped })

/** The test takes the place of the thread. */
function setUp() {
  let thread!: SourceThreadData
  const start = (data: SourceThreadData) => {
    // `createThreadIndexer` calls this before it returns, so `thread` is set when the helpers use
    // it.
    thread = data
    return new EventEmitter()
  }
  const sources = createThreadIndexer('x.source.db', start, false)
  onTestFinished(() => thread.port.close())
  return {
    sources,
    sentBatches() {
      // Flushing throws a failure that is still pending, before anything is read from the port.
      sources.flush()
      const batches: object[][] = []
      for (let next = receiveMessageOnPort(thread.port); next; next = receiveMessageOnPort(thread.port)) {
        batches.push((next.message as { files: object[] }).files)
      }
      return batches
    },
    reply(count: number, error?: { code: string; message: string }) {
      thread.port.postMessage({ task: 'files', count, unreadable: [], error })
      // Resolves when the indexer has received the reply, so the queues are up to date after an
      // `await`.
      return sources.progress()
    },
  }
}

test('changes go before the rest of a first index, and replace the requests of an interrupted batch', async () => {
  const { sources, sentBatches, reply } = setUp()
  for (let id = 1; id <= 1000; id++) sources.update(file(id), 'normal')
  // Four batches of 200 may be under way at once, so 200 of the 1000 files stay queued.
  expect(sentBatches()).toHaveLength(4)
  sources.update(file(2, true), 'normal')
  sources.update(file(2000), 'high')
  // The 1002 are 800 sent files, 200 queued ones, the new request for file 2 and the file of high
  // priority.
  expect([sources.pending('high'), sources.pending('normal')]).toEqual([1, 1002])
  // Only file 1 is done. Of the other 199, file 2 is dropped in favour of its newer request and
  // 198 are queued again.
  await reply(1)
  expect(sentBatches()).toEqual([[file(2000)]])
  for (let batch = 0; batch < 3; batch++) await reply(200)
  const rest = sentBatches().flat()
  expect(rest).toContainEqual(file(2, true))
  expect(rest).not.toContainEqual(file(2))
  // 200 never sent, 198 returned and the new request for file 2.
  expect(rest).toHaveLength(399)
})

test('a failure is thrown once, or not at all if a new run has started', async () => {
  const { sources, sentBatches, reply } = setUp()
  const error = { code: 'SQLITE_FULL', message: 'the disk is full' }
  sources.update(file(1), 'normal')
  sentBatches()
  await reply(0, error)
  expect(sentBatches).toThrow('the disk is full')
  // The throw cleared the failure, and the failed file was queued again.
  expect(sentBatches()).toEqual([[file(1)]])
  await reply(0, error)
  sources.clearFailure()
  expect(sentBatches()).toEqual([[file(1)]])
})

// Windows doesn't delete files that are open.
test.skipIf(process.platform === 'win32')(
  'the thread keeps its file if the database is deleted',
  async () => {
    const folder = tempFolder()
    const index = openIndex(join(folder, 'x.db'))
    const { port1, port2 } = new MessageChannel()
    const send = (message: SourceThreadMessage) => port1.postMessage(message)
    onTestFinished(() => {
      send('close')
      index.close()
    })
    serveSourceThread({ path: join(folder, 'x.source.db'), port: port2, state: new Int32Array(2) })
    // The file was opened during the call above, and the message is handled only after the folder
    // is gone.
    removePathSync(folder)
    send({ files: [{ id: 1, path: null, isEscaped: false }], withNames: false, isUrgent: true })
    expect(await once(port1, 'message')).toEqual([
      { task: 'files', count: 1, unreadable: [], error: undefined },
    ])
  },
)
