import { copyFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { describeJsonError } from '@tarn-forge/common/json-error'
import { isNestedTooDeeply } from '@tarn-forge/common/parse-json'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { assertRegularFile, readTextIfExists } from './regular-file'
import { replaceFile, replaceFileSync } from './replace-file'
import { stripByteOrderMark } from './text-file'

export type StateFileContent =
  | { kind: 'missing' }
  | { kind: 'loaded'; value: unknown }
  /** The file can't be read now, for example because it is locked. Writes fail until a read succeeds. */
  | { kind: 'unreadable'; error: unknown }
  /** It holds no valid JSON. `backupPath` is null if it was not moved aside; writes then fail until a read succeeds. */
  | { kind: 'damaged'; error: unknown; backupPath: string | null }

/** A JSON file in which the application keeps state. Read it before the first write, and validate the value. */
export interface StateFile {
  /**
   * Never throws. A damaged file is moved aside. With `staysInPlace` it is left alone, and writes fail until a read
   * succeeds.
   */
  read(options?: { staysInPlace?: boolean }): StateFileContent
  /**
   * Moves the file to "<path>.corrupt-<time>.bak", for example because its value has the wrong shape, and returns
   * that path. Returns null if it can be neither moved nor copied; writes then fail until a read succeeds.
   */
  moveAside(): string | null
  /** Like `moveAside`, but leaves the file in place until a write replaces it. */
  copyAside(): string | null
  /** Throws if a write would destroy a file that could be neither read nor moved aside. */
  assertWritable(): void
  /** Writes atomically, creating the folder if needed. Writes take effect in the order of the calls. */
  write(value: unknown): Promise<void>
  /** Like `write`, and usable at quit. It supersedes the asynchronous writes that have not finished. */
  writeSync(value: unknown): void
}

export function createStateFile(path: string): StateFile {
  let isProtected = false
  const enqueueWrite = createTaskQueue()
  let pendingWrites = new AbortController()

  function backUp(preserve: (path: string, backupPath: string) => boolean): string | null {
    const backupPath = `${path}.corrupt-${new Date().toISOString().replaceAll(/[:.]/g, '-')}.bak`
    isProtected = !preserve(path, backupPath)
    return isProtected ? null : backupPath
  }

  function assertWritable() {
    if (isProtected) throw new Error(`${basename(path)} could not be read — nothing was saved`)
  }

  function prepareWrite() {
    assertWritable()
    mkdirSync(dirname(path), { recursive: true })
  }

  return {
    read({ staysInPlace = false } = {}) {
      let text: string | null
      try {
        text = readTextIfExists(path)
      } catch (error) {
        isProtected = true
        return { kind: 'unreadable', error }
      }
      isProtected = false
      if (text === null) return { kind: 'missing' }
      try {
        if (isNestedTooDeeply(text)) throw new SyntaxError('the JSON is nested too deeply')
        return { kind: 'loaded', value: parse(stripByteOrderMark(text)) }
      } catch (error) {
        isProtected = staysInPlace
        return { kind: 'damaged', error, backupPath: staysInPlace ? null : backUp(tryToPreserve) }
      }
    },
    moveAside: () => backUp(tryToPreserve),
    copyAside: () => backUp(tryToCopy),
    assertWritable,
    async write(value) {
      const text = serialize(value)
      const { signal } = pendingWrites
      await enqueueWrite(() => {
        prepareWrite()
        return replaceFile(path, text, () => signal.throwIfAborted())
      }).catch((error) => {
        if (!signal.aborted) throw error
      })
    },
    writeSync(value) {
      prepareWrite()
      replaceFileSync(path, serialize(value))
      pendingWrites.abort()
      pendingWrites = new AbortController()
    },
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new SyntaxError(describeJsonError(text), { cause })
  }
}

function serialize(value: unknown): string {
  return JSON.stringify(value, null, 2)
}

/** Renames the file, or copies it when another program's lock prevents that. Returns whether either worked. */
function tryToPreserve(path: string, backupPath: string): boolean {
  try {
    renameSync(path, backupPath)
    return true
  } catch {
    return tryToCopy(path, backupPath)
  }
}

function tryToCopy(path: string, backupPath: string): boolean {
  try {
    assertRegularFile(statSync(path), path)
    copyFileSync(path, backupPath)
    return true
  } catch {
    return false
  }
}
