// The worker thread that owns the index: it serves the host's queries, and it is the only writer, together with the
// thread that it starts for source code.
import { parentPort, Worker } from 'node:worker_threads'
import type { WorkerRequest } from '../workers/worker-messages'
import { createIndexRequests } from './index-requests'

if (!parentPort) throw new Error('the index worker is started as a worker thread')
const port = parentPort
const requests = createIndexRequests({
  post: (message) => port.postMessage(message),
  end: () => port.close(),
  startSourceThread: (data) =>
    new Worker(new URL('./index-source-worker.mjs', import.meta.url), {
      workerData: data,
      transferList: [data.port],
    }),
})
port.on('message', (request: WorkerRequest) => requests.receive(request))
