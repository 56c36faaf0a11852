// Imports nothing from npm: the packages may not be there yet.
import { mkdirSync, rmSync, statSync, utimes } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const projectRoot = fileURLToPath(new URL('..', import.meta.url))

/** Who works shows it by touching the lock; a process that died doesn't. */
const BEAT_MS = 1_000
const DEAD_MS = 20_000
/** For a moment, Windows refuses everyone a folder that is just being removed. */
const MOST_REFUSALS = 50

/** Does work that another process may be doing just now: two at once would each read what the other has half written. */
export async function withLock(activity, work) {
  const lock = join(projectRoot, 'dist', activity)
  mkdirSync(join(projectRoot, 'dist'), { recursive: true })
  for (let turn = 0; !take(lock); turn++) {
    if (turn === 10) console.log(`Another process is ${activity} here already…`)
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  const beat = setInterval(() => utimes(lock, new Date(), new Date(), () => {}), BEAT_MS)
  try {
    return await work()
  } finally {
    clearInterval(beat)
    free(lock)
  }
}

let refusals = 0
function take(lock) {
  try {
    return tryToTake(lock)
  } catch (error) {
    if (error.code !== 'EPERM' || ++refusals > MOST_REFUSALS) throw error
    return false
  }
}

function tryToTake(lock) {
  try {
    mkdirSync(lock)
    return true
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  const lastBeat = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
  if (Date.now() - lastBeat > DEAD_MS) free(lock)
  return false
}

function free(lock) {
  rmSync(lock, { recursive: true, force: true, maxRetries: 10 })
}
