// The worker thread that works on large texts.
import { parentPort } from 'node:worker_threads'
import { serveTextTasks } from './serve-text-tasks'

if (!parentPort) throw new Error('the text worker is started as a worker thread')
const port = parentPort
port.on(
  'message',
  serveTextTasks((message) => port.postMessage(message)),
)
