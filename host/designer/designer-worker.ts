// The worker thread that runs the engines of the designers, which take long for large elements.
import { parentPort } from 'node:worker_threads'
import { serveDesigners } from './serve-designers'

if (!parentPort) throw new Error('the designer worker is started as a worker thread')
const port = parentPort
port.on(
  'message',
  serveDesigners((message) => port.postMessage(message)),
)
