import type { Worker } from 'node:worker_threads'
import type { IndexWorkerEvent, IndexWorkerMethods, IndexWorkerReply } from './index-protocol'

/** The line to the index worker: a thread that is started when first needed, and anew after a failure. */
interface IndexWorkerClient {
  request<M extends keyof IndexWorkerMethods>(
    method: M,
    args?: IndexWorkerMethods[M]['args'],
  ): Promise<IndexWorkerMethods[M]['result']>
  /** Fails the open requests of this method; an answer that still comes is dropped. */
  abandon(method: keyof IndexWorkerMethods, reason: string): void
  stop(): Promise<void>
}

interface Pending {
  method: keyof IndexWorkerMethods
  resolve(result: never): void
  reject(error: Error): void
}

export type IndexThread = Pick<Worker, 'on' | 'postMessage' | 'terminate'>

/** The worker closes its database in this time, or it is ended. */
const SHUTDOWN_MS = 2000

export function createIndexWorkerClient(
  startThread: () => IndexThread,
  hooks: {
    onEvent(event: IndexWorkerEvent): void
    /** The thread is gone, and with it every open request. */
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
      const answer = new Promise<never>((resolve, reject) => pending.set(id, { method, resolve, reject }))
      worker.postMessage({ ...args, id, method })
      return answer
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
