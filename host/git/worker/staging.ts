import { existsSync, lstatSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Commit, Index, Repository } from 'es-git'
import { hasConflictMarkers } from '../conflict-markers'
import { otherBranchText } from '../error-text'
import type { GitAuthor } from '../git-protocol'
import { lossText } from '../loss-text'
import { findLostElements, findMergeFault, isMetadataFile } from './check-resolution'
import { readIdentities } from './identity'
import { type StagedVersion, stageVersions } from './index-file'
import { loadIndexForChange } from './index-refresh'
import {
  currentBranch,
  currentOperation,
  entryFinder,
  filterRefusal,
  headCommit,
  isIntentToAdd,
  nestedRepoRefusal,
  requireNoConflicts,
  requireNoOperation,
  requireUnlocked,
  workTreePath,
} from './repository'
import { sparseRefusal } from './sparse-checkout'
import { readRows, readRowsOf } from './status'
import { classifyStaged, classifyUnstaged, type StatusRow } from './status-lists'
import { writeCommit } from './write-commit'

/**
 * Stages the paths in order. The first failure ends it, and the paths before it stay staged. So does a resolved project
 * that lacks elements which one side has added, unless they are among `dropped`; their names are returned.
 */
export function stage(repo: Repository, paths: string[], dropped: string[] = []): string[] {
  requireUnlocked(repo)
  const rows = new Map(readRowsOf(repo, paths).map((row) => [row.path, row]))
  const index = loadIndexForChange(repo)
  const isMerging = hasMerged(repo, index)
  try {
    for (const path of paths) {
      const row = rows.get(path) ?? rows.get(`${path}/`)
      const refusal = stageRefusal(repo, row?.path ?? path, row, isMerging)
      if (refusal) throw new Error(refusal)
      const lost = lostElements(repo, row)
      if (lost.some((name) => !dropped.includes(name))) return lost
      if (row?.workTree === 'absent') index.removePath(path)
      else addPath(index, path)
    }
    return []
  } finally {
    index.write()
  }
}

/** Stages every change that can be staged, and returns the reasons why others were left out. */
export function stageAll(repo: Repository): string[] {
  requireUnlocked(repo)
  const rows = readRows(repo)
  const index = loadIndexForChange(repo)
  const isMerging = hasMerged(repo, index)
  const refusals: string[] = []
  try {
    for (const row of rows) {
      if (!classifyUnstaged(row)) continue
      const { path, workTree } = row
      const refusal =
        oneSideRefusal(row) ?? stageRefusal(repo, path, row, isMerging) ?? lossRefusal(repo, row)
      if (refusal) refusals.push(refusal)
      else if (workTree === 'absent') index.removePath(path)
      else addPath(index, path)
    }
  } finally {
    index.write()
  }
  return refusals
}

/** Resets the index entries of the paths to HEAD. The working tree is not touched. */
export function unstage(repo: Repository, paths: string[]): void {
  requireUnlocked(repo)
  const selected = new Set(paths)
  unstageRows(
    repo,
    readRowsOf(repo, paths).filter((row) => selected.has(row.path) && classifyStaged(row)),
  )
}

/** Like `unstage`, for all paths but the excluded ones. Returns how many staged paths were excluded. */
export function unstageAll(repo: Repository, excluded: Set<string>): number {
  requireUnlocked(repo)
  const staged = readRows(repo).filter(classifyStaged)
  const selected = staged.filter(({ path }) => !excluded.has(path))
  unstageRows(repo, selected)
  return staged.length - selected.length
}

function unstageRows(repo: Repository, rows: StatusRow[]) {
  resetToHead(
    repo,
    rows.filter(({ isSparse }) => !isSparse),
  )
  // The new index entry would lack the mark of a sparse checkout, and the file would appear as deleted.
  const sparse = rows.find(({ isSparse }) => isSparse)
  if (sparse) throw new Error(sparseRefusal(repo, sparse.path))
}

function resetToHead(repo: Repository, rows: StatusRow[]) {
  if (rows.length === 0) return
  const tree = headCommit(repo)?.tree()
  const findEntry = tree ? entryFinder(repo, tree) : () => null
  const versions = rows.map(({ path, inHead }): [string, StagedVersion] => {
    const entry = inHead ? findEntry(path) : null
    return [path, entry && { id: entry.id(), mode: entry.filemode() }]
  })
  const indexPath = join(repo.path(), 'index')
  // Somebody has deleted it, so everything appears as a staged deletion.
  if (!existsSync(indexPath)) repo.index().write()
  stageVersions(indexPath, new Map(versions), (paths) => findChanged(repo, paths))
}

/** Returns those of the paths whose files differ from what is staged. */
function findChanged(repo: Repository, pathspecs: string[]): string[] {
  if (pathspecs.length === 0) return []
  const options = {
    pathspecs,
    disablePathspecMatch: true,
    includeTypechange: true,
    ignoreSubmodules: true,
  }
  const deltas = repo.diffIndexToWorkdir(loadIndexForChange(repo), options).deltas()
  const changed: string[] = []
  for (let next = deltas.next(); !next.done; next = deltas.next())
    changed.push(next.value.oldFile().path() ?? '')
  return changed
}

/** Commits the index as it is, and returns the id of the commit. Throws if another branch than `branch` is checked out. */
export async function commitStaged(
  repo: Repository,
  message: string,
  settings: GitAuthor,
  branch = currentBranch(repo),
): Promise<string> {
  requireNoOperation(repo)
  requireUnlocked(repo)
  const index = repo.index()
  requireNoConflicts(index)
  const parent = headCommit(repo)
  const treeId = parent || !index.isEmpty() ? writeStagedTree(repo, index, parent) : undefined
  if (!treeId || treeId === parent?.treeId())
    throw new Error('nothing staged to commit: "+" beside a change stages it')
  const identities = await readIdentities(repo, settings)
  const current = currentBranch(repo)
  if (current !== branch) throw new Error(otherBranchText('committed', current, branch))
  return writeCommit(repo, { treeId, parentId: parent?.id(), message, ...identities })
}

/** libgit2 would include files that are only marked as new, and without their content. */
function writeStagedTree(repo: Repository, index: Index, parent: Commit | null): string {
  const treeId = index.writeTree()
  const deltas = repo.diffTreeToTree(parent?.tree(), repo.getTree(treeId)).deltas()
  const unstaged: string[] = []
  for (let next = deltas.next(); !next.done; next = deltas.next()) {
    const path = next.value.newFile().path()
    if (path && isIntentToAdd(index, path)) unstaged.push(path)
  }
  if (unstaged.length === 0) return treeId
  // The index is not written, so the marks stay.
  for (const path of unstaged) index.removePath(path)
  return index.writeTree()
}

/** libgit2 resolves the conflict of a file when it is added, but not that of a submodule. */
function addPath(index: Index, path: string) {
  index.addPath(path)
  for (const stage of ['Ancestor', 'Ours', 'Theirs'] as const)
    if (index.getByPath(path, stage)) index.removePath(path, { stage })
}

/** `git stash pop` leaves conflicts without an operation in progress. */
const hasMerged = (repo: Repository, index: Index) => !!currentOperation(repo) || index.hasConflicts()

/** Staging some files of a conflict would undo what one side did: a deletion, or changes that git couldn't merge. */
function oneSideRefusal({ path, deletedBy, isNotMerged, workTree }: StatusRow): string | null {
  if (isNotMerged)
    return `'${path}' couldn't be merged and lacks the other side's changes — stage it alone to keep it so`
  if (!deletedBy || workTree === 'absent') return null
  return `'${path}' was deleted by ${deletedBy} — stage it alone to keep it, or delete it first`
}

function lossRefusal(repo: Repository, row: StatusRow): string | null {
  const lost = lostElements(repo, row)
  return lost.length > 0 ? `${lossText(row.path, lost)} — stage it alone to leave them out` : null
}

const lostElements = (repo: Repository, row?: StatusRow) =>
  row && isResolvedFile(repo, row) ? findLostElements(repo, row.path) : []

const isResolvedFile = (repo: Repository, { path, index, workTree }: StatusRow) =>
  index === 'unmerged' && workTree !== 'absent' && isFile(repo, path)

const isFile = (repo: Repository, path: string) => lstatSync(workTreePath(repo, path)).isFile()

function stageRefusal(
  repo: Repository,
  path: string,
  row: StatusRow | undefined,
  isMerging: boolean,
): string | null {
  const isResolved = row && isResolvedFile(repo, row)
  // Git takes a file of a conflict for a new one if it was renamed.
  const isNew = isMerging && row?.isUntracked && isMetadataFile(path) && isFile(repo, path)
  if ((isResolved || isNew) && hasConflictMarkers(readFileSync(workTreePath(repo, path), 'latin1')))
    return `'${path}' still has conflict markers — resolve the conflict first`
  if (isResolved) {
    const fault = findMergeFault(repo, path)
    if (fault) {
      const lost = findLostElements(repo, path)
      const loss = lost.length > 0 ? `. ${lossText(path, lost)}` : ''
      return `'${path}' was not merged correctly: ${fault}${loss}`
    }
  }
  return path.endsWith('/') ? nestedRepoRefusal(repo, path) : filterRefusal(repo, path)
}
