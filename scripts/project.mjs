// This file imports no npm packages, because they may not be installed yet.
import { existsSync, mkdirSync, statSync, utimes, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { removeLeftoverSync } from '../packages/common/remove-path.mjs'

export const projectRoot = fileURLToPath(new URL('..', import.meta.url))

/** The lock's owner touches it at this interval. A lock that has not been touched for STALE_LOCK_MS is taken over. */
const HEARTBEAT_MS = 1_000
const STALE_LOCK_MS = 20_000
/** Windows briefly reports EPERM for a folder that is being removed. */
const MAX_EPERM_RETRIES = 50

/** Runs `work` under a cross-process lock named after the activity, such as "building". */
export async function withLock(activity, work) {
  const folder = join(projectRoot, 'dist')
  if (!isWritable(existsSync(folder) ? folder : projectRoot))
    fail(
      `Tarnforge has to be built for Node ${process.version}, but you can't write to ${projectRoot} — ask its owner to run "npm start" there with this version, or use a clone of your own.`,
    )
  mkdirSync(folder, { recursive: true })
  const lock = join(folder, activity)
  for (let attempt = 0; !tryAcquire(lock); attempt++) {
    if (attempt === 10) console.error(`Another process is ${activity} here already…`)
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  const heartbeat = setInterval(() => utimes(lock, new Date(), new Date(), () => {}), HEARTBEAT_MS)
  try {
    return await work()
  } finally {
    clearInterval(heartbeat)
    release(lock)
  }
}

/** Tries it, because the folder's permissions don't tell: not on Windows, and not for administrators. */
export function isWritable(folder) {
  const file = join(folder, `write-test.${process.pid}`)
  try {
    writeFileSync(file, '')
  } catch (error) {
    return !['EACCES', 'EPERM', 'EROFS'].includes(error.code)
  }
  removeLeftoverSync(file, console.error)
  return true
}

let epermCount = 0
function tryAcquire(lock) {
  try {
    return createLockFolder(lock)
  } catch (error) {
    if (error.code !== 'EPERM' || ++epermCount > MAX_EPERM_RETRIES) throw error
    return false
  }
}

function createLockFolder(lock) {
  try {
    mkdirSync(lock)
    return true
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  const lastHeartbeat = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
  if (Date.now() - lastHeartbeat > STALE_LOCK_MS) release(lock)
  return false
}

function release(lock) {
  removeLeftoverSync(lock, console.error)
}

export function fail(reason) {
  console.error(reason)
  process.exit(1)
}
