import type { Worker } from 'node:worker_threads'
import type { WorkerReply } from './worker-messages'

/** The methods of a worker, by name. Every worker has "shutdown", in which it releases what it holds. */
type WorkerMethods<Methods> = Record<keyof Methods | 'shutdown', { args: object; result: unknown }>

export type WorkerThread = Pick<Worker, 'on' | 'postMessage' | 'terminate'>

/** Rejects the requests that a worker hadn't responded to when it crashed or exited. */
export class WorkerEndedError extends Error {}

/** The connection to a worker, which is started on the first request and again after a failure. */
interface WorkerClient<Methods extends WorkerMethods<Methods>> {
  request<M extends keyof Methods>(method: M, args?: Methods[M]['args']): Promise<Methods[M]['result']>
  /** Rejects the pending requests of this method and ignores their replies. */
  abandon(method: keyof Methods, reason: string): void
  stop(): Promise<void>
}

interface WorkerClientOptions<Event> {
  /** Used in error messages, for example "index worker". */
  name: string
  /** Starts a thread, or a process with `startWorkerProcess`. */
  startThread(): WorkerThread
  /** Receives the messages that aren't replies, such as progress. */
  onEvent?(event: Event): void
  /** Called when the worker has crashed or exited, after all pending requests were rejected. */
  onFailure(error: Error): void
}

interface PendingRequest {
  method: PropertyKey
  resolve(result: unknown): void
  reject(error: Error): void
}

/** A worker that hasn't replied to "shutdown" within this time is terminated anyway. */
const SHUTDOWN_TIMEOUT_MS = 2000

export function createWorkerClient<
  Methods extends WorkerMethods<Methods>,
  Event extends { type: string } = never,
>({ name, startThread, onEvent, onFailure }: WorkerClientOptions<Event>): WorkerClient<Methods> {
  const pending = new Map<number, PendingRequest>()
  let worker: WorkerThread | null = null
  let lastId = 0

  function start(): WorkerThread {
    const thread = startThread()
    thread.on('message', (message: Event | WorkerReply) => {
      if ('type' in message) return onEvent?.(message)
      const request = pending.get(message.id)
      pending.delete(message.id)
      if ('error' in message) request?.reject(new Error(message.error))
      else request?.resolve(message.result)
    })
    thread.on('error', (cause: Error) => fail(new WorkerEndedError(cause.message, { cause })))
    // Only a process can be ended by a signal.
    thread.on('exit', (exitCode: number | null, signal?: string | null) =>
      fail(new WorkerEndedError(`the ${name} ended unexpectedly (${signal ?? `exit code ${exitCode}`})`)),
    )

    function fail(error: Error) {
      if (worker !== thread) return
      worker = null
      for (const { reject } of pending.values()) reject(error)
      pending.clear()
      onFailure(error)
    }
    return thread
  }

  function request(method: PropertyKey, args?: object): Promise<unknown> {
    worker ??= start()
    const id = ++lastId
    const reply = new Promise((resolve, reject) => pending.set(id, { method, resolve, reject }))
    worker.postMessage({ ...args, id, method })
    return reply
  }

  return {
    request,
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
      // The thread is terminated below even if its shutdown fails.
      const closed = request('shutdown').catch(() => {})
      worker = null
      await Promise.race([closed, new Promise((resolve) => setTimeout(resolve, SHUTDOWN_TIMEOUT_MS).unref())])
      await thread.terminate()
    },
  }
}
