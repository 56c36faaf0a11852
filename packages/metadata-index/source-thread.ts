// Indexes source code on a thread of its own, which is then the only writer of its file.
import { MessageChannel, type MessagePort, receiveMessageOnPort } from 'node:worker_threads'
import { SOURCE_PRIORITIES, type SourceIndexer, type SourcePriority } from './source-indexer'
import type { SourceFile } from './source-writer'

/** The `workerData` of the thread. */
export interface SourceThreadData {
  path: string
  port: MessagePort
  /** Shared by both threads, see `HANDLED` and `IS_URGENT`. */
  state: Int32Array
}

/** Starts a thread that passes its data to `serveSourceThread`. */
export type StartSourceThread = (data: SourceThreadData) => {
  on(event: 'error', listener: (error: Error) => void): unknown
}

export type SourceThreadMessage =
  /** Index these files in one transaction. If they aren't urgent, it may end early. */
  | { files: SourceFile[]; withNames: boolean; isUrgent: boolean }
  /** Add all names, while other messages are handled in between. */
  | 'addNames'
  | 'close'

export interface SourceThreadReply {
  task: 'files' | 'names'
  /** The number of files that were indexed. */
  count: number
  unreadable: string[]
  error?: { code: string; message: string }
}

/** Position in the shared state: how many messages the thread has handled. A caller can block until it changes. */
export const HANDLED = 0
/** Position in the shared state: 1 while a caller is blocked. */
export const IS_URGENT = 1

/** By id. */
type Files = Map<number, SourceFile>

const FILES_PER_BATCH = 200
/** Enough to keep the thread busy until this one sends more, which it does between its own batches. */
const MAX_SENT_BATCHES = 4
/** Indexing a batch of the largest files takes several seconds. */
const BLOCK_TIMEOUT_MS = 30_000

export function createThreadIndexer(
  path: string,
  start: StartSourceThread,
  hasNames: boolean,
): SourceIndexer {
  const { port1: port, port2 } = new MessageChannel()
  const state = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT))
  const queues: Record<SourcePriority, Files> = { urgent: new Map(), high: new Map(), normal: new Map() }
  const sent: { files: Files; priority: SourcePriority }[] = []
  const unreadable: string[] = []
  const waiters: (() => void)[] = []
  let names: 'missing' | 'wanted' | 'sent' | 'added' = hasNames ? 'added' : 'missing'
  let messages = 0
  let indexed = 0
  let failure: Error | undefined
  let blockTimeout = BLOCK_TIMEOUT_MS

  const thread = start({ path, port: port2, state })
  // A crash ends this thread as well, and whoever started it starts both again.
  thread.on('error', (error) => {
    throw error
  })
  port.on('message', receive)

  return {
    update(file, priority) {
      const highest = SOURCE_PRIORITIES.find((each) => each === priority || queues[each].has(file.id))!
      for (const queue of Object.values(queues)) queue.delete(file.id)
      queues[highest].set(file.id, file)
    },
    isWaiting,
    addNames() {
      if (names === 'missing') names = 'wanted'
    },
    flush() {
      if (failure) {
        // What has been sent is likely to fail too, which would look like a failure of the next run.
        if (sent.length > 0 || names === 'sent') return
        throwFailure()
      }
      while (queues.urgent.size >= FILES_PER_BATCH) send('urgent')
      for (const priority of ['high', 'normal'] as const) {
        while (queues[priority].size > 0 && sent.length < MAX_SENT_BATCHES) send(priority)
      }
      if (queues.normal.size > 0 || names !== 'wanted') return
      names = 'sent'
      post('addNames')
    },
    clearFailure() {
      failure = undefined
    },
    finishUrgent() {
      while (queues.urgent.size > 0) send('urgent')
      block()
      throwFailure()
    },
    pending(lowest) {
      const included = SOURCE_PRIORITIES.slice(0, SOURCE_PRIORITIES.indexOf(lowest) + 1)
      const batches = sent.filter(({ priority }) => included.includes(priority)).map(({ files }) => files)
      const files = [...included.map((priority) => queues[priority]), ...batches]
      const isAddingNames = lowest === 'normal' && (names === 'wanted' || names === 'sent')
      return files.reduce((sum, { size }) => sum + size, isAddingNames ? 1 : 0)
    },
    get indexed() {
      return indexed
    },
    progress: () => new Promise((resolve) => waiters.push(resolve)),
    takeUnreadable: () => unreadable.splice(0),
    close() {
      post('close')
      try {
        block()
      } catch {
        // The thread closes its connection once it responds again.
      }
      port.close()
      wake()
    },
  }

  function isWaiting(id: number): boolean {
    return [...Object.values(queues), ...sent.map(({ files }) => files)].some((files) => files.has(id))
  }

  /** Sends the next batch of files with this priority. */
  function send(priority: SourcePriority) {
    const files = take(queues[priority], FILES_PER_BATCH)
    const isUrgent = priority === 'urgent'
    sent.push({ files, priority })
    const withNames = isUrgent || names === 'sent' || names === 'added'
    post({ files: [...files.values()], withNames, isUrgent })
  }

  function post(message: SourceThreadMessage) {
    messages++
    port.postMessage(message)
  }

  /** Waits until the thread has handled all messages. It ends the batches that aren't urgent. */
  function block() {
    Atomics.store(state, IS_URGENT, 1)
    try {
      for (let count = Atomics.load(state, HANDLED); count < messages; count = Atomics.load(state, HANDLED)) {
        if (Atomics.wait(state, HANDLED, count, blockTimeout) === 'timed-out') {
          // Other requests may be waiting already. If the thread has crashed, its "error" event follows them.
          blockTimeout = 0
          throw new Error('the thread that indexes source code does not respond')
        }
      }
      blockTimeout = BLOCK_TIMEOUT_MS
    } finally {
      Atomics.store(state, IS_URGENT, 0)
    }
    for (let reply = receiveMessageOnPort(port); reply; reply = receiveMessageOnPort(port)) {
      receive(reply.message as SourceThreadReply)
    }
  }

  function receive({ task, count, error, ...reply }: SourceThreadReply) {
    unreadable.push(...reply.unreadable)
    if (error) failure = Object.assign(new Error(error.message), { code: error.code })
    if (task === 'names') names = error ? 'wanted' : 'added'
    else {
      indexed += count
      const { files, priority } = sent.shift()!
      // The next `flush` sends the others again, except for those that have been requested anew.
      for (const file of [...files.values()].slice(count)) {
        // Urgent files come back only after an error, which also ends the request that waits for them.
        if (!isWaiting(file.id)) queues[priority === 'urgent' ? 'high' : priority].set(file.id, file)
      }
    }
    wake()
  }

  function wake() {
    for (const resolve of waiters.splice(0)) resolve()
  }

  /** Reports a failure once. */
  function throwFailure() {
    const error = failure
    failure = undefined
    if (error) throw error
  }
}

function take(files: Files, count: number): Files {
  const taken: Files = new Map()
  for (const [id, file] of files) {
    if (taken.size === count) break
    files.delete(id)
    taken.set(id, file)
  }
  return taken
}
