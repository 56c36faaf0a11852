import { resolve } from 'node:path'

/** Runs `edit` after all earlier edits of the same file have ended. An edit must include its read of the file. */
export type EnqueueEdit = <T>(absPath: string, edit: () => T | Promise<T>) => Promise<T>

/** Serializes read-modify-write cycles per file, so that overlapping edits don't lose each other's changes. */
export function createEditQueue(): EnqueueEdit {
  const lastEdits = new Map<string, Promise<unknown>>()
  return async (absPath, edit) => {
    const key = process.platform === 'win32' ? resolve(absPath).toLowerCase() : resolve(absPath)
    // A failed edit is reported to its own caller and doesn't stop the next one.
    const result = (lastEdits.get(key) ?? Promise.resolve()).then(edit, edit)
    lastEdits.set(key, result)
    try {
      return await result
    } finally {
      if (lastEdits.get(key) === result) lastEdits.delete(key)
    }
  }
}
