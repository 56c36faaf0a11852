// The thread that owns the index: the only one that writes it, and the one that answers the services' questions.
import { parentPort } from 'node:worker_threads'
import type { IndexWorkerRequest } from './index-protocol'
import { createIndexRequests } from './index-requests'

if (!parentPort) throw new Error('the index worker is started as a worker thread')
const port = parentPort
const requests = createIndexRequests({
  post: (message) => port.postMessage(message),
  end: () => port.close(),
})
port.on('message', (request: IndexWorkerRequest) => requests.receive(request))
