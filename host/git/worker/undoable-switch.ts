import {
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { removeLeftoverSync, removePathSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { isValidBranchName, type Repository } from 'es-git'
import { readStagedVersions, stagedVersion } from './index-file'
import { JOURNAL, readJournal, SWITCH_FOLDER, staysInside } from './interrupted-change'
import { readGitFile } from './merge-state'
import { copyFile, moveFile } from './move-file'
import {
  BRANCH_PREFIX,
  entryFinder,
  headCommit,
  statInWorkTree,
  withoutReturns,
  workTreePath,
} from './repository'

/** Describes a switch that has begun. It is in `SWITCH_FOLDER`, beside copies of the index and of the files to change. */
interface Journal {
  /** What HEAD was when the switch began. */
  head: Head
  /** The full name of the branch to switch to. */
  target: string
  /** A file that existed has a copy, named after its position in this list. A folder is that of a submodule. */
  files: { path: string; existing: 'file' | 'folder' | 'nothing' }[]
}

interface Head {
  /** A branch, or the commit of a detached HEAD. */
  ref: string
  /** Undefined before the first commit. */
  commit?: string
}

/**
 * Runs `change`, which switches to the branch `target` by changing the files at `paths`. If it throws, files and index
 * become what they were. If the process is killed, `undoInterruptedSwitch` does that later.
 */
export async function undoableSwitch(
  repo: Repository,
  target: string,
  paths: Iterable<string>,
  change: () => void | Promise<void>,
): Promise<void> {
  const folder = join(repo.path(), SWITCH_FOLDER)
  mkdirSync(folder)
  let journal: Journal
  try {
    const files = [...paths].map((path, position): Journal['files'][number] => {
      const stats = statInWorkTree(repo, path)
      if (!stats) return { path, existing: 'nothing' }
      if (stats.isDirectory()) return { path, existing: 'folder' }
      copyFile(workTreePath(repo, path), join(folder, String(position)))
      return { path, existing: 'file' }
    })
    if (existsSync(join(repo.path(), 'index'))) copyFile(join(repo.path(), 'index'), join(folder, 'index'))
    journal = { head: readHead(repo), target, files }
    writeFileSync(join(folder, JOURNAL), JSON.stringify(journal))
  } catch (error) {
    removeLeftoverSync(folder, reportUnexpected)
    throw error
  }
  try {
    await change()
  } catch (error) {
    // If this fails, too, the next request tries again.
    undo(repo, folder, journal)
    throw error
  }
  removeLeftoverSync(folder, reportUnexpected)
}

/**
 * Takes back what a switch had changed when its process was killed. If another git has changed the branch or the index
 * since then, the files are newer than the copies and stay.
 */
export function undoInterruptedSwitch(repo: Repository): void {
  const folder = join(repo.path(), SWITCH_FOLDER)
  if (!existsSync(folder)) return
  // Without a journal the copies are incomplete, and no file has been changed yet.
  const journal = readJournal(folder, isJournal)
  const isCurrent =
    journal &&
    isDeepStrictEqual(readHead(repo), journal.head) &&
    compareIndex(repo, folder, journal) !== 'changed'
  if (isCurrent) undo(repo, folder, journal)
  else removeLeftoverSync(folder, reportUnexpected)
}

function isJournal(value: unknown): value is Journal {
  const { head, target, files } = fieldsOf(value)
  const isBranch = typeof target === 'string' && target.startsWith(BRANCH_PREFIX)
  return (
    isRecord(head) &&
    isBranch &&
    isValidBranchName(target.slice(BRANCH_PREFIX.length)) &&
    Array.isArray(files) &&
    files.every((file) => typeof fieldsOf(file).path === 'string')
  )
}

function readHead(repo: Repository): Head {
  return { ref: readGitFile(repo.path(), 'HEAD'), commit: headCommit(repo)?.id() }
}

/** Renames the copies back, which also works on a full disk. */
function undo(repo: Repository, folder: string, journal: Journal) {
  const { files, head, target } = journal
  // Git also moves HEAD when it couldn't write some of the files. This comes first: the next request completes an undo
  // that was interrupted only if HEAD is what it was.
  if (readGitFile(repo.path(), 'HEAD') === `ref: ${target}`) restoreHead(repo, head)
  const findEntry = entryFinderOf(repo, journal)
  // The index is written last.
  const wasIndexSwitched = compareIndex(repo, folder, journal) === 'switched'
  const isInside = (path: string) => staysInside(workTreePath(repo, '.'), path)
  const wasSwitched = (path: string) => {
    if (!isInside(path)) return false
    const current = readEntry(repo, path)
    if (!current) return current === undefined
    // Edits made since the interruption stay.
    const id = findEntry(path)?.id()
    // In a partial clone, the download of this file may have failed.
    const blob = id && repo.findObject(id)
    return !!blob && blob.type() === 'Blob' && isStartOf(current, Buffer.from(blob.peelToBlob().content()))
  }

  for (const { path, existing } of files) {
    if (existing !== 'nothing' || !isInside(path)) continue
    const stats = statInWorkTree(repo, path)
    if (stats?.isDirectory()) removeEmptyFolders(repo, path)
    else if (stats && wasSwitched(path)) {
      removePathSync(workTreePath(repo, path))
      removeEmptyFolders(repo, dirname(path))
    }
  }
  for (const [position, { path, existing }] of files.entries()) {
    const copy = join(folder, String(position))
    // An earlier attempt may have moved some of the copies back already.
    if (existing === 'file' && lstatSync(copy, { throwIfNoEntry: false }) && wasSwitched(path))
      moveFile(copy, workTreePath(repo, path))
    // Git removes the folder of a submodule only if it is empty.
    if (existing === 'folder' && isInside(path) && !statInWorkTree(repo, path))
      mkdirSync(workTreePath(repo, path), { recursive: true })
  }
  if (wasIndexSwitched) restoreIndex(repo, folder)
  removeLeftoverSync(folder, reportUnexpected)
}

function restoreHead(repo: Repository, { ref, commit }: Head) {
  const branch = /^ref: (.*)/.exec(ref)?.[1]
  if (branch) repo.setHead(branch)
  else if (commit) repo.setHeadDetached(repo.getCommit(commit))
}

function restoreIndex(repo: Repository, folder: string) {
  const copy = join(folder, 'index')
  const index = join(repo.path(), 'index')
  if (existsSync(copy)) moveFile(copy, index)
  else removePathSync(index)
}

/** Whether the index is still that from before the switch, already that of the other branch, or neither. */
function compareIndex(repo: Repository, folder: string, journal: Journal): 'kept' | 'switched' | 'changed' {
  const current = readStagedVersions(join(repo.path(), 'index'))
  const expected = readStagedVersions(join(folder, 'index'))
  if (isDeepStrictEqual(current, expected)) return 'kept'
  const findEntry = entryFinderOf(repo, journal)
  for (const { path } of journal.files) {
    const entry = findEntry(path)
    if (entry && entry.type() !== 'Tree') expected.set(path, stagedVersion(entry.id(), entry.filemode()))
    else expected.delete(path)
  }
  return isDeepStrictEqual(current, expected) ? 'switched' : 'changed'
}

function entryFinderOf(repo: Repository, { target }: Journal) {
  const tree = repo.findReference(target)?.peelToTree()
  return tree ? entryFinder(repo, tree) : () => null
}

/** Returns undefined if nothing is at the path, and null for a folder. */
function readEntry(repo: Repository, path: string): Buffer | null | undefined {
  const stats = statInWorkTree(repo, path)
  if (!stats) return undefined
  if (stats.isDirectory()) return null
  const fullPath = workTreePath(repo, path)
  return stats.isSymbolicLink() ? readlinkSync(fullPath, 'buffer') : readFileSync(fullPath)
}

/** Whether a checkout of `content` may have written `written` before it stopped. Line endings may be converted. */
function isStartOf(written: Buffer, content: Buffer): boolean {
  if (written.equals(content)) return true
  const start = withoutReturns(written)
  return start.equals(withoutReturns(content).subarray(0, start.length))
}

function removeEmptyFolders(repo: Repository, folder: string) {
  try {
    for (let current = folder; current !== '.'; current = dirname(current))
      rmdirSync(workTreePath(repo, current))
  } catch {
    // The folder has other files.
  }
}
