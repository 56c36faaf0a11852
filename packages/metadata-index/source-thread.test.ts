import { EventEmitter } from 'node:events'
import { receiveMessageOnPort } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { createThreadIndexer, type SourceThreadData } from './source-thread'

const file = (id: number, isEscaped = false) => ({ id, path: `/${id}.xml`, isEscaped })

test('changes go before the rest of a first index, and replace the requests of an interrupted batch', async () => {
  let thread!: SourceThreadData
  const start = (data: SourceThreadData) => {
    thread = data
    return new EventEmitter()
  }
  const sources = createThreadIndexer('x.source.db', start, false)
  const sentBatches = () => {
    sources.flush()
    const batches: object[][] = []
    for (let next = receiveMessageOnPort(thread.port); next; next = receiveMessageOnPort(thread.port)) {
      batches.push((next.message as { files: object[] }).files)
    }
    return batches
  }
  const indexed = (count: number) => {
    thread.port.postMessage({ task: 'files', count, unreadable: [] })
    return sources.progress()
  }

  for (let id = 1; id <= 1000; id++) sources.update(file(id), 'normal')
  expect(sentBatches()).toHaveLength(4)
  sources.update(file(2, true), 'normal')
  sources.update(file(2000), 'high')
  expect([sources.pending('high'), sources.pending('normal')]).toEqual([1, 1002])
  await indexed(1)
  expect(sentBatches()).toEqual([[file(2000)]])
  for (let batch = 0; batch < 3; batch++) await indexed(200)
  const rest = sentBatches().flat()
  expect(rest).toContainEqual(file(2, true))
  expect(rest).not.toContainEqual(file(2))
  expect(rest).toHaveLength(399)
  thread.port.close()
})
