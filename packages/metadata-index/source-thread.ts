// Indexes source code on a thread of its own, which is then the only writer of its file.
import { MessageChannel, type MessagePort, receiveMessageOnPort, type Worker } from 'node:worker_threads'
import type { SourceIndexer } from './source-indexer'
import type { SourceFile } from './source-writer'

/** The `workerData` of the thread. */
export interface SourceThreadData {
  path: string
  port: MessagePort
  /** Shared by both threads, see `HANDLED` and `IS_URGENT`. */
  state: Int32Array
}

/** Starts a thread that passes its data to `serveSourceThread`. */
export type StartSourceThread = (data: SourceThreadData) => Worker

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

const FILES_PER_BATCH = 200
/** Enough to keep the thread busy until this one sends more, which it does between its own batches. */
const MAX_SENT_BATCHES = 4
/** Indexing a batch of the largest files takes several seconds. */
const BLOCK_TIMEOUT_MS = 60_000

export function createThreadIndexer(
  path: string,
  start: StartSourceThread,
  hasNames: boolean,
): SourceIndexer {
  const { port1: port, port2 } = new MessageChannel()
  const state = new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT))
  const waiting = new Map<number, SourceFile>()
  const urgent = new Map<number, SourceFile>()
  const sent: SourceFile[][] = []
  const unreadable: string[] = []
  const waiters: (() => void)[] = []
  let names: 'missing' | 'wanted' | 'sent' | 'added' = hasNames ? 'added' : 'missing'
  let messages = 0
  let indexed = 0
  let failure: Error | undefined

  const thread = start({ path, port: port2, state })
  // A crash ends this thread as well, and whoever started it starts both again.
  thread.on('error', (error) => {
    throw error
  })
  port.on('message', receive)

  return {
    update(file, isUrgent) {
      if (!isUrgent && !urgent.has(file.id)) return void waiting.set(file.id, file)
      waiting.delete(file.id)
      urgent.set(file.id, file)
    },
    addNames() {
      if (names === 'missing') names = 'wanted'
    },
    flush() {
      if (failure) {
        // What has been sent is likely to fail too, which would look like a failure of the next run.
        if (sent.length > 0 || names === 'sent') return
        throwFailure()
      }
      while (urgent.size >= FILES_PER_BATCH) send(take(urgent, FILES_PER_BATCH), true)
      while (waiting.size > 0 && sent.length < MAX_SENT_BATCHES) {
        send(take(waiting, FILES_PER_BATCH), false)
      }
      if (waiting.size > 0 || names !== 'wanted') return
      names = 'sent'
      post('addNames')
    },
    finishUrgent() {
      if (urgent.size > 0) send(take(urgent, urgent.size), true)
      block()
      throwFailure()
    },
    get pending() {
      const files = sent.reduce((sum, batch) => sum + batch.length, waiting.size + urgent.size)
      return files + (names === 'wanted' || names === 'sent' ? 1 : 0)
    },
    get indexed() {
      return indexed
    },
    progress: () => new Promise((resolve) => waiters.push(resolve)),
    takeUnreadable: () => unreadable.splice(0),
    close() {
      post('close')
      block()
      port.close()
      wake()
    },
  }

  function send(files: SourceFile[], isUrgent: boolean) {
    sent.push(files)
    post({ files, withNames: isUrgent || names === 'sent' || names === 'added', isUrgent })
  }

  function post(message: SourceThreadMessage) {
    messages++
    port.postMessage(message)
  }

  /** Waits until the thread has handled all messages. It ends the batches that aren't urgent. */
  function block() {
    Atomics.store(state, IS_URGENT, 1)
    for (let count = Atomics.load(state, HANDLED); count < messages; count = Atomics.load(state, HANDLED)) {
      if (Atomics.wait(state, HANDLED, count, BLOCK_TIMEOUT_MS) === 'timed-out') {
        throw new Error('the thread that indexes source code does not respond')
      }
    }
    Atomics.store(state, IS_URGENT, 0)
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
      // The next `flush` sends the others again.
      for (const file of sent.shift()!.slice(count)) if (!urgent.has(file.id)) waiting.set(file.id, file)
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

function take(files: Map<number, SourceFile>, count: number): SourceFile[] {
  const taken: SourceFile[] = []
  for (const file of files.values()) {
    files.delete(file.id)
    if (taken.push(file) === count) break
  }
  return taken
}
