// The worker thread that works on large texts.
import { parentPort } from 'node:worker_threads'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { WorkerReply } from '../workers/worker-messages'
import { runInThisThread, type TextTasks } from './text-tasks'

/** The arguments of a task, whose types the host's `RunTextTask` has checked. */
interface Request {
  id: number
  method: 'run'
  task: keyof TextTasks
  args: never
}

if (!parentPort) throw new Error('the text worker is started as a worker thread')
const port = parentPort
const reply = (message: WorkerReply) => port.postMessage(message)

port.on('message', async ({ id, task, args }: Request) => {
  try {
    reply({ id, result: await runInThisThread(task, ...(args as [never, never, never])) })
  } catch (error) {
    reply({ id, error: messageOf(error) })
  }
})
