import { readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { gitdirNamedBy } from './worker/merge-state'

/** A network drive that is slow or lost can take from one second to minutes. */
const SLOW_MS = 300
/** How long the result of a slow search is used without another one. */
const SLOW_RESULT_AGE_MS = 5000
const MAX_RESULTS = 1000

/** By the folder that was asked about. */
const results = new Map<string, { top: string | null; expires: number }>()
const searches = new Map<string, Promise<string | null>>()

/**
 * Returns the nearest folder at or above `start` that holds a `.git` folder or file. Like git, it resolves links first:
 * a linked folder belongs to the repository that it is really in. If the disk takes long to respond, it returns the
 * previous result.
 */
export async function findRepo(start: string): Promise<string | null> {
  // An empty text would resolve to the folder of this process.
  if (start === '') return null
  const known = results.get(start)
  if (known && Date.now() < known.expires) return known.top
  // Each search occupies one of the few threads that all file operations share.
  const search = searches.get(start) ?? beginSearch(start)
  return known ? Promise.race([search, delay(SLOW_MS, known.top, { ref: false })]) : search
}

/** Call this when a repository was created, so that `findRepo` finds it at once. */
export function forgetFoundRepos(): void {
  results.clear()
  searches.clear()
}

/** Like `resolveGitdir`, without blocking the host while a slow drive responds. */
export async function findGitdir(top: string): Promise<string> {
  // It can't be read if it is a folder.
  return gitdirNamedBy(await readFile(join(top, '.git'), 'utf8').catch(() => ''), top)
}

/** A linked work tree has its own HEAD and index in `gitDir`, and shares the branches in `commonDir`. */
export interface GitDirectories {
  gitDir: string
  commonDir: string
}

export async function findGitDirectories(top: string): Promise<GitDirectories> {
  const gitDir = await findGitdir(top)
  const commonDir = await readFile(join(gitDir, 'commondir'), 'utf8').catch(() => '')
  return { gitDir, commonDir: resolve(gitDir, commonDir.trim()) }
}

function beginSearch(start: string): Promise<string | null> {
  const startedAt = Date.now()
  const search = searchRepo(start).then((top) => {
    if (searches.get(start) !== search) return top
    searches.delete(start)
    if (results.size >= MAX_RESULTS) results.clear()
    const isSlow = Date.now() - startedAt > SLOW_MS
    results.set(start, { top, expires: isSlow ? Date.now() + SLOW_RESULT_AGE_MS : 0 })
    return top
  })
  searches.set(start, search)
  return search
}

async function searchRepo(start: string): Promise<string | null> {
  const path = resolve(start)
  const actualPath = await realpath(path).catch(() => path)
  const named = await nearestRepo(path)
  if (actualPath === path) return named
  const actual = await nearestRepo(actualPath)
  // Keep the caller's spelling, if both are the same folder.
  return named && (await realpath(named).catch(() => null)) === actual ? named : actual
}

async function nearestRepo(start: string): Promise<string | null> {
  for (let folder = start; ; folder = dirname(folder)) {
    const exists = await stat(join(folder, '.git')).then(
      () => true,
      () => false,
    )
    if (exists) return folder
    if (dirname(folder) === folder) return null
  }
}
