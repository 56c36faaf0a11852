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
import { parseJson } from '@tarn-forge/common/parse-json'
import { removeLeftoverSync, removePathSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Repository } from 'es-git'
import { JOURNAL, SWITCH_FOLDER, staysInside } from './interrupted-change'
import { readGitFile } from './merge-state'
import { copyFile, moveFile } from './move-file'
import { entryFinder, statInWorkTree, withoutReturns, workTreePath } from './repository'

/** Describes a switch that has begun. It is in `SWITCH_FOLDER`, beside copies of the index and of the files to change. */
interface Journal {
  /** The full name of the branch to switch to. */
  target: string
  /** A file that existed has a copy, named after its position in this list. */
  files: { path: string; existed: boolean }[]
}

/**
 * Runs `change`, which switches to the branch `target` by changing the files at `paths`. If it throws, files and index
 * become what they were. If the process is killed, `undoInterruptedSwitch` does that later.
 */
export function undoableSwitch(
  repo: Repository,
  target: string,
  paths: Iterable<string>,
  change: () => void,
): void {
  const folder = join(repo.path(), SWITCH_FOLDER)
  mkdirSync(folder)
  let journal: Journal
  try {
    const files = [...paths].map((path, position) => {
      const stats = statInWorkTree(repo, path)
      const isFile = stats !== undefined && !stats.isDirectory()
      if (isFile) copyFile(workTreePath(repo, path), join(folder, String(position)))
      return { path, existed: isFile }
    })
    copyFile(join(repo.path(), 'index'), join(folder, 'index'))
    journal = { target, files }
    writeFileSync(join(folder, JOURNAL), JSON.stringify(journal))
  } catch (error) {
    removeLeftoverSync(folder, reportUnexpected)
    throw error
  }
  try {
    change()
  } catch (error) {
    // If this fails, too, the next request tries again.
    undo(repo, folder, journal)
    throw error
  }
  removeLeftoverSync(folder, reportUnexpected)
}

/** Takes back what a switch had changed when its process was killed. */
export function undoInterruptedSwitch(repo: Repository): void {
  const folder = join(repo.path(), SWITCH_FOLDER)
  if (!existsSync(folder)) return
  const journal = readJournal(folder)
  if (journal && readGitFile(repo.path(), 'HEAD') !== `ref: ${journal.target}`) undo(repo, folder, journal)
  else removeLeftoverSync(folder, reportUnexpected)
}

/** Without a journal the copies are incomplete, and no file has been changed yet. */
function readJournal(folder: string): Journal | undefined {
  const text = readGitFile(folder, JOURNAL)
  return text ? (parseJson(text) as Journal | undefined) : undefined
}

/** Renames the copies back, which also works on a full disk. */
function undo(repo: Repository, folder: string, { files, target }: Journal) {
  const tree = repo.findReference(target)?.peelToTree()
  const findEntry = tree ? entryFinder(repo, tree) : () => null
  const index = repo.index()
  index.read()
  // The index is written last. If it isn't that of the other branch, it is as it was, or another git has changed it.
  const wasIndexSwitched = files.every(({ path }) => index.getByPath(path)?.id === findEntry(path)?.id())
  const wasSwitched = (path: string) => {
    if (!staysInside(workTreePath(repo, '.'), path)) return false
    const current = readEntry(repo, path)
    if (!current) return current === undefined
    // Edits made since the interruption stay.
    const id = findEntry(path)?.id()
    // In a partial clone, the download of this file may have failed.
    const blob = id && repo.findObject(id)
    return !!blob && blob.type() === 'Blob' && isStartOf(current, Buffer.from(blob.peelToBlob().content()))
  }

  for (const { path, existed } of files) {
    if (existed || !statInWorkTree(repo, path) || !wasSwitched(path)) continue
    removePathSync(workTreePath(repo, path))
    removeEmptyFolders(repo, dirname(path))
  }
  for (const [position, { path, existed }] of files.entries()) {
    const copy = join(folder, String(position))
    // An earlier attempt may have moved some of the copies back already.
    if (existed && lstatSync(copy, { throwIfNoEntry: false }) && wasSwitched(path))
      moveFile(copy, workTreePath(repo, path))
  }
  if (wasIndexSwitched) moveFile(join(folder, 'index'), join(repo.path(), 'index'))
  removeLeftoverSync(folder, reportUnexpected)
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
