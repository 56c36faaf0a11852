import { existsSync, lstatSync, mkdirSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removeLeftoverSync, removePathSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, isStringArray } from '@tarn-forge/common/type-guards'
import type { Repository } from 'es-git'
import { readStagedVersions } from './index-file'
import { refreshIndex } from './index-refresh'
import { DISCARD_FOLDER, JOURNAL, readJournal, staysInside } from './interrupted-change'
import { moveFile } from './move-file'
import { filterRefusal, headCommit, nestedRepoRefusal, statInWorkTree, workTreePath } from './repository'
import { sparseRefusal } from './sparse-checkout'
import { readRows } from './status'
import type { StatusRow } from './status-lists'

/** What a discard does once all restored files are complete. It is in `DISCARD_FOLDER`, beside these files. */
interface Journal {
  restored: string[]
  removed: string[]
  /** The staged versions of these files, as `readStagedVersions` returns them. */
  staged: Record<string, string>
}

const RESTORED = 'restored'
/** Each checkout scans the whole index, so above this number of files, that of their folder takes less time. */
const MAX_SINGLE_FILES = 300

/**
 * Restores the staged version of files, like `git restore`, and deletes untracked ones; a folder stands for the changes
 * below it. Everything is checked before the first file changes. What is staged stays as it is. `modified` has the time
 * of each file when the user was asked. Throws if one has another time now: nobody has agreed to lose that text. Returns
 * the deleted files.
 */
export async function discard(repo: Repository, paths: string[], modified?: number[]): Promise<string[]> {
  const rows = readRows(repo)
  const headTree = headCommit(repo)?.tree()
  const targets = paths.flatMap((path): StatusRow[] => {
    const changes = rows.filter((row) => row.path === path || row.path.startsWith(`${path}/`))
    if (changes.length > 0 || headTree?.getPath(path)) return changes
    requireExactSpelling(repo, path)
    return [{ path, inHead: false, workTree: 'changed', index: 'absent' }]
  })
  for (const row of targets) requireDiscardable(repo, row)
  const isAsSeen = (path: string) => {
    if (modified && modified[paths.indexOf(path)] !== (statInWorkTree(repo, path)?.mtimeMs ?? 0))
      throw new Error(`'${path}' has changed since the question — check it, then discard it again`)
    return true
  }
  for (const { path } of targets) isAsSeen(path)

  replaceFiles(repo, targets, isAsSeen)
  await refreshChangedSizes(repo, targets)
  return targets.filter(isUntracked).map(({ path }) => path)
}

/** Completes a discard whose process was killed. Files that were changed or staged since then stay as they are. */
export function finishInterruptedDiscard(repo: Repository): void {
  const folder = join(repo.path(), DISCARD_FOLDER)
  if (!existsSync(folder)) return
  const journal = readJournal(folder, isJournal)
  const staged = readStagedVersions(join(repo.path(), 'index'))
  try {
    if (!journal) return
    const started = statSync(join(folder, JOURNAL)).mtimeMs
    applyJournal(
      repo,
      journal,
      (path) =>
        staysInside(workTreePath(repo, '.'), path) &&
        staysInside(repo.path(), posix.join(DISCARD_FOLDER, RESTORED, path)) &&
        staged.get(path) === journal.staged?.[path] &&
        (statInWorkTree(repo, path)?.mtimeMs ?? 0) <= started,
    )
  } finally {
    // A file that can't be replaced would otherwise make every later request fail.
    removeLeftoverSync(folder, reportUnexpected)
  }
}

function isJournal(value: unknown): value is Journal {
  const { restored, removed } = fieldsOf(value)
  return isStringArray(restored) && isStringArray(removed)
}

/** libgit2 truncates a file before it writes it, so all files are written to another folder and then moved. */
function replaceFiles(repo: Repository, rows: StatusRow[], mayChange: (path: string) => boolean) {
  if (rows.length === 0) return
  const folder = join(repo.path(), DISCARD_FOLDER)
  const targetDir = join(folder, RESTORED)
  mkdirSync(targetDir, { recursive: true })
  try {
    const tracked = rows.filter((row) => !isUntracked(row))
    checkOut(repo, tracked, targetDir)
    const paths = new Set(rows.map(({ path }) => path))
    const staged = [...readStagedVersions(join(repo.path(), 'index'))].filter(([path]) => paths.has(path))
    const journal: Journal = {
      restored: tracked.map(({ path }) => path),
      removed: rows.filter(isUntracked).map(({ path }) => path),
      staged: Object.fromEntries(staged),
    }
    writeFileSync(join(folder, JOURNAL), JSON.stringify(journal))
    applyJournal(repo, journal, mayChange)
  } finally {
    removeLeftoverSync(folder, reportUnexpected)
  }
}

/** Writes the staged version of the files to `targetDir`, which may receive other files, too. */
function checkOut(repo: Repository, rows: StatusRow[], targetDir: string) {
  const options = { targetDir, force: true, disablePathspecMatch: true, updateIndex: false }
  const counts = new Map<string, number>()
  for (const { path } of rows) {
    const folder = posix.dirname(path)
    if (folder !== '.') counts.set(folder, (counts.get(folder) ?? 0) + 1)
  }
  const wholeFolders = new Set([...counts.keys()].filter((folder) => counts.get(folder)! > MAX_SINGLE_FILES))
  for (const path of wholeFolders) repo.checkoutIndex(undefined, { ...options, path })
  for (const { path } of rows)
    if (!wholeFolders.has(posix.dirname(path))) repo.checkoutIndex(undefined, { ...options, path })
}

/** A file that another program has open doesn't keep the others from being discarded. The error names it. */
function applyJournal(
  repo: Repository,
  { restored, removed }: Journal,
  mayChange: (path: string) => boolean,
) {
  const failures: { path: string; error: unknown }[] = []
  const discardEach = (paths: string[], discardFile: (path: string) => void) => {
    for (const path of paths) {
      try {
        if (mayChange(path)) discardFile(path)
      } catch (error) {
        failures.push({ path, error })
      }
    }
  }
  discardEach(restored, (path) => {
    const file = join(repo.path(), DISCARD_FOLDER, RESTORED, path)
    // If the process was killed, some files have already been moved.
    if (lstatSync(file, { throwIfNoEntry: false })) moveFile(file, workTreePath(repo, path))
  })
  discardEach(removed, (path) => removePathSync(workTreePath(repo, path)))
  const [first] = failures
  if (!first) return
  const others = failures.length > 1 ? ` and ${failures.length - 1} more` : ''
  throw new Error(`could not discard '${first.path}'${others}: ${messageOf(first.error)}`, {
    cause: first.error,
  })
}

/** A restored file may have other line endings than before. Git reports it as modified until the index has its size. */
async function refreshChangedSizes(repo: Repository, restored: StatusRow[]) {
  const entries = repo.index()
  const pathspecs = restored
    .filter((row) => !isUntracked(row))
    .map(({ path }) => path)
    .filter((path) => entries.getByPath(path)?.fileSize !== statInWorkTree(repo, path)?.size)
  if (pathspecs.length === 0) return
  await refreshIndex(repo, (copy) => {
    const index = copy.index()
    for (const path of pathspecs) {
      const stagedId = index.getByPath(path)?.id
      index.addPath(path)
      // The file was changed again, or git would normalize it: writing the index would stage that.
      if (index.getByPath(path)?.id !== stagedId) return
    }
    index.write()
  })
}

const isUntracked = ({ index }: StatusRow) => index === 'absent'

function requireDiscardable(repo: Repository, row: StatusRow) {
  const { path } = row
  if (row.isSparse) throw new Error(sparseRefusal(repo, path))
  if (row.index === 'unmerged') throw new Error(`'${path}' has a conflict — resolve it and stage it`)
  const filter = filterRefusal(repo, path)
  if (filter) throw new Error(filter)

  for (let current = path; current !== '.'; current = posix.dirname(current)) {
    const stats = statInWorkTree(repo, current)
    if (!stats) continue
    if (stats.isDirectory() && statInWorkTree(repo, `${current}/.git`))
      throw new Error(nestedRepoRefusal(repo, current))
    // A forced checkout would remove whatever is in its way, and a link could lead out of the repository.
    const isInTheWay = current === path ? stats.isDirectory() && !isUntracked(row) : !stats.isDirectory()
    if (isInTheWay) throw new Error(`cannot discard '${path}': '${current}' is now another kind of entry`)
  }
}

/** Where the file system ignores case, a path that git doesn't know may still name a tracked file. */
function requireExactSpelling(repo: Repository, path: string) {
  const stats = statInWorkTree(repo, path)
  if (!stats || stats.isSymbolicLink()) return
  const expected = join(realpathSync.native(workTreePath(repo, '.')), path)
  if (realpathSync.native(expected) !== expected)
    throw new Error(`cannot discard '${path}': it is another name for a different path`)
}
