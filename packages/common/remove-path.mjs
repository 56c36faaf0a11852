// All code deletes through this file. The `rmSync` of Node 23.0 to 24.13 deletes nothing on Windows if the path has a
// letter such as "ö", and reports success (nodejs/node#61067). It is JavaScript without npm packages, because the
// scripts need it before anything is installed or built.
import { chmodSync, lstatSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs'
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

const LOCKED_CODES = ['EBUSY', 'EPERM', 'EACCES']
/** A virus scanner or a backup program can hold a file for seconds, but the synchronous functions block the thread. */
const TIMEOUT_MS = 3000
const SYNC_TIMEOUT_MS = 500
const RETRY_DELAY_MS = 20
/** More would keep the other file operations of the process waiting while a large folder is deleted. */
const PARALLEL_FILES = 4

export function isLocked(error, platform = process.platform) {
  return platform === 'win32' && LOCKED_CODES.includes(error?.code)
}

export async function removePath(path, { timeoutMs = TIMEOUT_MS } = {}) {
  const mayRetry = retryUntil(timeoutMs)
  for (;;) {
    try {
      return await removeEntry(path, (await lstat(path)).isDirectory())
    } catch (error) {
      if (isMissing(error)) return
      if (!mayRetry(error)) throw error
    }
    await delay(RETRY_DELAY_MS)
  }
}

export function removePathSync(path, { timeoutMs = SYNC_TIMEOUT_MS } = {}) {
  const mayRetry = retryUntil(timeoutMs)
  for (;;) {
    try {
      return removeEntrySync(path, lstatSync(path).isDirectory())
    } catch (error) {
      if (isMissing(error)) return
      if (!mayRetry(error)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_DELAY_MS)
  }
}

export function removeLeftoverSync(path, report) {
  try {
    removePathSync(path)
  } catch (error) {
    report(error)
  }
}

/** Deletes as much as possible of a folder before it throws. */
async function removeEntry(path, isFolder) {
  if (!isFolder) return unlink(path)
  let failure
  const removeChild = async (name, isFile) => {
    const child = join(path, name)
    try {
      await removeEntry(child, !isFile && (await lstat(child)).isDirectory())
    } catch (error) {
      if (!isMissing(error)) failure ??= error
    }
  }
  const entries = await readdir(path, { withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).values()
  const removeFiles = async () => {
    for (const { name } of files) await removeChild(name, true)
  }
  await Promise.all(Array.from({ length: PARALLEL_FILES }, removeFiles))
  // OneDrive's files and folders are listed as links.
  for (const entry of entries) if (!entry.isFile()) await removeChild(entry.name, false)
  if (failure) throw failure
  await rmdir(path)
}

function removeEntrySync(path, isFolder) {
  if (!isFolder) return unlinkSync(path)
  let failure
  for (const name of readdirSync(path)) {
    const child = join(path, name)
    try {
      removeEntrySync(child, lstatSync(child).isDirectory())
    } catch (error) {
      if (!isMissing(error)) failure ??= error
    }
  }
  if (failure) throw failure
  rmdirSync(path)
}

/** Returns a function that decides, after each failure, whether another attempt can help. */
function retryUntil(timeoutMs) {
  // The first attempt can take minutes for a large folder, so the time starts after it.
  let deadline
  return (error) => {
    deadline ??= performance.now() + timeoutMs
    // Another program may be adding files, or has deleted ones still open.
    if (!isLocked(error) && error.code !== 'ENOTEMPTY') return false
    if (error.syscall === 'rmdir' && isLocked(error)) makeWritable(error.path)
    return performance.now() < deadline
  }
}

/** Windows deletes no read-only folder. */
function makeWritable(folder) {
  try {
    chmodSync(folder, 0o666)
  } catch {
    // The next attempt reports why the folder can't be deleted.
  }
}

const isMissing = (error) => error.code === 'ENOENT'
