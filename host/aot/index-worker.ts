// The worker thread that owns the index: it is the only writer, and it serves the host's queries.
import { parentPort } from 'node:worker_threads'
import type { WorkerRequest } from '../workers/worker-messages'
import { createIndexRequests } from './index-requests'

if (!parentPort) throw new Error('the index worker is started as a worker thread')
const port = parentPort
const requests = createIndexRequests({
  post: (message) => port.postMessage(message),
  end: () => port.close(),
})
port.on('message', (request: WorkerRequest) => requests.receive(request))
