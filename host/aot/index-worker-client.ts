import type { Worker } from 'node:worker_threads'
import type { IndexWorkerEvent, IndexWorkerMethods, IndexWorkerReply } from './index-protocol'

/** The connection to the index worker. The thread is started on first use, and again after a crash. */
interface IndexWorkerClient {
  request<M extends keyof IndexWorkerMethods>(
    method: M,
    args?: IndexWorkerMethods[M]['args'],
  ): Promise<IndexWorkerMethods[M]['result']>
  /** Rejects the pending requests of this method and ignores their replies. */
  abandon(method: keyof IndexWorkerMethods, reason: string): void
  stop(): Promise<void>
}

interface Pending {
  method: keyof IndexWorkerMethods
  resolve(result: never): void
  reject(error: Error): void
}

export type IndexThread = Pick<Worker, 'on' | 'postMessage' | 'terminate'>

/** How long the worker gets to close its database before it is terminated. */
const SHUTDOWN_MS = 2000

export function createIndexWorkerClient(
  startThread: () => IndexThread,
  hooks: {
    onEvent(event: IndexWorkerEvent): void
    /** Called when the thread has crashed or exited, after all pending requests were rejected. */
    onFailure(error: Error): void
  },
): IndexWorkerClient {
  const pending = new Map<number, Pending>()
  let worker: IndexThread | null = null
  let lastId = 0

  function start(): IndexThread {
    const thread = startThread()
    thread.on('message', (message: IndexWorkerEvent | IndexWorkerReply) => {
      if ('type' in message) return hooks.onEvent(message)
      const request = pending.get(message.id)
      pending.delete(message.id)
      if ('error' in message) request?.reject(new Error(message.error))
      else request?.resolve(message.result as never)
    })
    thread.on('error', fail)
    thread.on('exit', () => fail(new Error('the index worker ended')))

    function fail(error: Error) {
      if (worker !== thread) return
      worker = null
      for (const { reject } of pending.values()) reject(error)
      pending.clear()
      hooks.onFailure(error)
    }
    return thread
  }

  const client: IndexWorkerClient = {
    request(method, args = {}) {
      worker ??= start()
      const id = ++lastId
      const reply = new Promise<never>((resolve, reject) => pending.set(id, { method, resolve, reject }))
      worker.postMessage({ ...args, id, method })
      return reply
    },
    abandon(method, reason) {
      for (const [id, request] of pending) {
        if (request.method !== method) continue
        pending.delete(id)
        request.reject(new Error(reason))
      }
    },
    async stop() {
      const thread = worker
      if (!thread) return
      const closed = client.request('shutdown').catch(() => {})
      worker = null
      await Promise.race([closed, new Promise((resolve) => setTimeout(resolve, SHUTDOWN_MS).unref())])
      await thread.terminate()
    },
  }
  return client
}
