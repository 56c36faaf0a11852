/*
 * Answers index requests without a worker thread: each call stores its resolver, and the reply
 * with the same id settles it.
 */
import { onTestFinished } from 'vitest'
import type { AotService } from '../aot/aot-service'
import { createIndexRequests } from '../aot/index-requests'

/** Runs the index worker's requests in this thread. */
export async function indexInThread(root: string): Promise<AotService['aotIndexRequest']> {
  const pending: ((result: never) => void)[] = []
  const requests = createIndexRequests({
    post: (message) => 'result' in message && pending[message.id]?.(message.result as never),
    end() {},
  })
  // `push` returns the new length, so the first request gets id 0, the index of its own resolver.
  const request: AotService['aotIndexRequest'] = (method, args) =>
    new Promise((resolve) => void requests.receive({ ...args, method, id: pending.push(resolve) - 1 }))
  await request('index', { root })
  onTestFinished(async () => void (await request('shutdown')))
  return request
}
