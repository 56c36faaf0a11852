import { messageOf } from '@tarn-forge/common/ipc-result'
import type { WorkerReply } from '../workers/worker-messages'
import { runInThisThread, type TextTasks } from './text-tasks'

interface Request {
  id: number
  task: keyof TextTasks
  /** The host's `RunTextTask` has checked their types. */
  args: Parameters<TextTasks[keyof TextTasks]>
}

/** Returns the function that receives the host's requests. */
export function serveTextTasks(post: (message: WorkerReply) => void) {
  return async ({ id, task, args }: Request) => {
    try {
      post({ id, result: await runInThisThread(task, ...args) })
    } catch (error) {
      post({ id, error: messageOf(error) })
    }
  }
}
