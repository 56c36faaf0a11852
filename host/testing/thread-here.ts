import type { WorkerThread } from '../workers/worker-client'

/**
 * Takes the place of a worker thread: `serve` receives the function that posts to the host and returns the one that
 * handles its messages. They are copied, as between real threads.
 */
export function threadHere(
  serve: (post: (message: unknown) => void) => (message: never) => unknown,
): WorkerThread {
  const listeners = new Map<string, (value?: unknown) => void>()
  const handle = serve((message) => listeners.get('message')?.(structuredClone(message)))
  const thread = {
    on: (event: string, listener: (value?: unknown) => void) => listeners.set(event, listener),
    postMessage: (message: unknown) => void handle(structuredClone(message) as never),
    terminate: async () => listeners.get('exit')?.(),
  }
  return thread as unknown as WorkerThread
}
