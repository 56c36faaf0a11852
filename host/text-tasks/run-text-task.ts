import { Worker } from 'node:worker_threads'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { builtFile } from '../app-folder'
import { createWorkerClient, type WorkerThread } from '../workers/worker-client'
import { type RunTextTask, runInThisThread, type TextTasks } from './text-tasks'

interface TextWorkerMethods {
  run: { args: { task: keyof TextTasks; args: unknown[] }; result: unknown }
  shutdown: { args: object; result: unknown }
}

/** The worst text of this length takes the host less than 50 ms, and nearly all real texts are shorter. */
const MAX_LENGTH_IN_HOST = 50_000

/** Runs tasks on large texts in a worker thread, which starts with the first of them, and all others at once. */
export function createTextTaskRunner(
  startThread = (): WorkerThread => new Worker(builtFile('text-worker.mjs')),
): RunTextTask {
  const worker = createWorkerClient<TextWorkerMethods>({
    name: 'text worker',
    startThread,
    onFailure: reportUnexpected,
  })
  return (task, ...args) => {
    if (args.every((arg) => lengthOf(arg) <= MAX_LENGTH_IN_HOST)) return runInThisThread(task, ...args)
    return worker.request('run', { task, args }) as ReturnType<TextTasks[typeof task]>
  }
}

/** Arguments of other types can contain long texts, too. */
function lengthOf(arg: unknown): number {
  return typeof arg === 'string' ? arg.length : (JSON.stringify(arg)?.length ?? 0)
}
