import { existsSync, lstatSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { errorCode } from '@tarn-forge/common/error-code'
import { parseJson } from '@tarn-forge/common/parse-json'
import { removeLeftoverSync, removePathSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Repository } from 'es-git'
import { readTextIfExists } from '../../disk/regular-file'
import { isRunning } from '../../disk/run-folder'
import { checkRepoPaths } from '../repo-paths'
import { readGitFile } from './merge-state'
import { BRANCH_PREFIX, LOCK_NAMES } from './repository'
import { retryLonger } from './retry-longer'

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

/** The repositories that this process is changing. */
const ownedHere = new Set<string>()
/** The owner files of finished changes that couldn't be removed, because another program had them open. */
const finishedOwners = new Set<string>()

/** Runs `change`, which takes git's locks. If the process is killed meanwhile, `releaseRepository` removes them. */
export async function ownRepository<T>(repo: Repository, change: () => T | Promise<T>): Promise<T> {
  const path = join(repo.path(), OWNER_FILE)
  try {
    writeFileSync(path, String(process.pid), { flag: 'wx' })
  } catch (error) {
    if (errorCode(error) === 'EEXIST')
      throw new Error('another program is changing this repository — try again', { cause: error })
    // A full disk still takes the empty file.
    removeLeftoverSync(path, reportUnexpected)
    throw error
  }
  finishedOwners.delete(path)
  ownedHere.add(path)
  try {
    return await change()
  } finally {
    ownedHere.delete(path)
    removeLeftoverSync(path, () => finishedOwners.add(path))
  }
}

/**
 * Makes a child process the owner as long as it changes the repository, because it outlives this process. Returns a
 * function that ends this.
 */
export function lendRepository(repo: Repository, childId: number): () => void {
  const path = join(repo.path(), OWNER_FILE)
  if (!ownedHere.has(path)) return () => {}
  const setOwner = (id: number) => {
    try {
      retryLonger(() => {
        // The time of the file is that of the first lock.
        const { atime, mtime } = statSync(path)
        writeFileSync(path, String(id))
        utimesSync(path, atime, mtime)
      })
    } catch (error) {
      // The child is already running. Only if this process is killed does the owner matter.
      reportUnexpected(error)
    }
  }
  setOwner(childId)
  return () => setOwner(process.pid)
}

/**
 * Removes the locks that a killed process left. Returns false if another process is changing the repository. The caller
 * can lower `minLockAgeMs` if it knows that the process has only just ended.
 */
export async function releaseRepository(
  gitDir: string,
  { minLockAgeMs = MIN_LOCK_AGE_MS } = {},
): Promise<boolean> {
  const path = join(gitDir, OWNER_FILE)
  const started = statSync(path, { throwIfNoEntry: false })?.mtimeMs
  if (started === undefined) return true
  if (finishedOwners.has(path)) {
    removeLeftoverSync(path, reportUnexpected)
    return true
  }
  if (isOwned(gitDir)) return false
  const locks = LOCK_NAMES.map((name) => join(gitDir, name))
  const branch = readGitFile(gitDir, 'HEAD').replace(/^ref: /, '')
  const common = resolve(gitDir, readGitFile(gitDir, 'commondir'))
  // A prepared HEAD can name a branch whose path leads to any file of the user, such as a yarn.lock.
  if (branch.startsWith(BRANCH_PREFIX) && staysInside(common, `${branch}.lock`))
    locks.push(join(common, `${branch}.lock`))
  for (const lock of locks) {
    const locked = statSync(lock, { throwIfNoEntry: false })?.mtimeMs
    if (locked === undefined || locked < started) continue
    await delay(Math.max(0, locked + minLockAgeMs - Date.now()))
    removePathSync(lock)
  }
  removePathSync(path)
  return true
}

/** Whether a process is changing the repository. */
export function isOwned(gitDir: string): boolean {
  const path = join(gitDir, OWNER_FILE)
  const started = statSync(path, { throwIfNoEntry: false })?.mtimeMs
  if (started === undefined) return false
  const owner = Number(readGitFile(gitDir, OWNER_FILE))
  // A new process can have got the id of one that was killed.
  const isAlive = owner === process.pid ? ownedHere.has(path) : isRunning(owner)
  return isAlive && Date.now() - started < LONGEST_CHANGE_MS
}

/** Whether the next request has to complete or undo a change of files. */
export function isInterrupted(gitDir: string): boolean {
  return [SWITCH_FOLDER, DISCARD_FOLDER].some((name) => existsSync(join(gitDir, name)))
}

/**
 * Returns the journal in the folder, or undefined if it has none or one that this program couldn't have written. Throws
 * if the file can't be read, for example because it is locked: the next request tries again.
 */
export function readJournal<T>(folder: string, isJournal: (value: unknown) => value is T): T | undefined {
  const path = join(folder, JOURNAL)
  if (!lstatSync(path, { throwIfNoEntry: false })?.isFile()) return undefined
  const journal = parseJson(readTextIfExists(path))
  return isJournal(journal) ? journal : undefined
}

/**
 * Removes the journals without repairing anything. Where the files are in another folder than the repository, a
 * prepared journal could otherwise change any file of the user.
 */
export function dropJournals(repo: Repository): void {
  for (const name of [SWITCH_FOLDER, DISCARD_FOLDER]) removePathSync(join(repo.path(), name))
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
