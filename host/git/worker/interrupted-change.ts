import { lstatSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorCode } from '@tarn-forge/common/error-code'
import type { Repository } from 'es-git'
import { isRunning } from '../../disk/run-folder'
import { checkRepoPaths } from '../repo-paths'
import { readGitFile } from './merge-state'
import { BRANCH_PREFIX, commonDir, currentBranch, LOCK_NAMES } from './repository'

/** The folders, in the git directory, of a change that has begun. They have a journal once files may have changed. */
export const SWITCH_FOLDER = 'tarnforge-switch'
export const DISCARD_FOLDER = 'tarnforge-discard'
export const JOURNAL = 'journal.json'
/** Has the id of the process that is changing the repository. */
const OWNER_FILE = 'tarnforge-owner'
/** After this time, a process with the recorded id is taken for another program that has got the same id. */
const LONGEST_CHANGE_MS = 10 * 60_000
/** Another git may have taken a younger lock after the change was interrupted. */
const MIN_LOCK_AGE_MS = 5000

/** Runs `change`, which takes git's locks. If the process is killed meanwhile, `releaseRepository` removes them. */
export async function ownRepository<T>(repo: Repository, change: () => T | Promise<T>): Promise<T> {
  const path = join(repo.path(), OWNER_FILE)
  try {
    writeFileSync(path, String(process.pid), { flag: 'wx' })
  } catch (error) {
    if (errorCode(error) === 'EEXIST')
      throw new Error('another program is changing this repository — try again', { cause: error })
    // A full disk still takes the empty file.
    rmSync(path, { force: true })
    throw error
  }
  try {
    return await change()
  } finally {
    rmSync(path, { force: true })
  }
}

/** Removes the locks that a killed process left. Returns false if another process is changing the repository. */
export async function releaseRepository(repo: Repository): Promise<boolean> {
  const path = join(repo.path(), OWNER_FILE)
  const started = statSync(path, { throwIfNoEntry: false })?.mtimeMs
  if (started === undefined) return true
  const owner = Number(readGitFile(repo.path(), OWNER_FILE))
  // Requests run one at a time, so a change of this process has ended, with its thread.
  const isOwned = owner !== process.pid && isRunning(owner) && Date.now() - started < LONGEST_CHANGE_MS
  if (isOwned) return false
  const locks = LOCK_NAMES.map((name) => join(repo.path(), name))
  const branchLock = `${BRANCH_PREFIX}${currentBranch(repo)}.lock`
  // A prepared HEAD can name a branch whose path leads to any file of the user, such as a yarn.lock.
  if (staysInside(commonDir(repo), branchLock)) locks.push(join(commonDir(repo), branchLock))
  for (const lock of locks) {
    const locked = statSync(lock, { throwIfNoEntry: false })?.mtimeMs
    if (locked === undefined || locked < started) continue
    await delay(Math.max(0, locked + MIN_LOCK_AGE_MS - Date.now()))
    rmSync(lock, { force: true })
  }
  rmSync(path, { force: true })
  return true
}

/**
 * Removes the journals without repairing anything. Where the files are in another folder than the repository, a
 * prepared journal could otherwise change any file of the user.
 */
export function dropJournals(repo: Repository): void {
  for (const name of [SWITCH_FOLDER, DISCARD_FOLDER])
    rmSync(join(repo.path(), name), { recursive: true, force: true, maxRetries: 3 })
}

/**
 * Whether a path that the repository names stays inside the folder. A repository can come from anywhere, with a
 * prepared journal whose paths lead out of it, also through links.
 */
export function staysInside(folder: string, path: string): boolean {
  try {
    checkRepoPaths([path])
  } catch {
    return false
  }
  let current = folder
  for (const name of path.split('/').slice(0, -1)) {
    current = join(current, name)
    const stats = lstatSync(current, { throwIfNoEntry: false })
    if (!stats) return true
    if (!stats.isDirectory()) return false
  }
  return true
}
