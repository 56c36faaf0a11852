import { resolve } from 'node:path'
import { createKeyedTaskQueue, type KeyedTaskQueue } from '@tarn-forge/common/task-queue'

/** Runs an edit after all earlier edits of the file with this absolute path. An edit must include its read of the file. */
export type EnqueueEdit = KeyedTaskQueue<string>

/** Serializes read-modify-write cycles per file, so that overlapping edits don't lose each other's changes. */
export function createEditQueue(): EnqueueEdit {
  const enqueue = createKeyedTaskQueue<string>()
  return (absPath, edit) => {
    const path = resolve(absPath)
    return enqueue(process.platform === 'win32' ? path.toLowerCase() : path, edit)
  }
}
