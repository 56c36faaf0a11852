import { existsSync, lstatSync, realpathSync, type Stats } from 'node:fs'
import { join, posix, relative, resolve, sep } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { isMissing } from '@tarn-forge/common/is-missing'
import { listFolderSync } from '@tarn-forge/metadata-index/list-folder'
import type { Commit, Index, Repository, Tree, TreeEntry } from 'es-git'
import { stepsInside } from '../../disk/inside'
import type { GitOperation } from '../channels'
import { terminalAdvice } from '../error-text'
import { readGitFile } from './merge-state'

export const BRANCH_PREFIX = 'refs/heads/'
export const LOCK_NAMES = ['index.lock', 'HEAD.lock']
/** Git's mark of an index entry that `git add --intent-to-add` made: the file counts as new, but nothing is staged. */
const INTENT_TO_ADD = 0x2000
const CARRIAGE_RETURN = 13

/** Returns null on a detached HEAD. */
export function currentBranch(repo: Repository): string | null {
  const target = repo.findReference('HEAD')?.symbolicTarget()
  return target?.startsWith(BRANCH_PREFIX) ? target.slice(BRANCH_PREFIX.length) : null
}

/** Returns null before the first commit of the current branch. */
export function headCommit(repo: Repository): Commit | null {
  const branch = currentBranch(repo)
  if (branch !== null && !repo.findReference(BRANCH_PREFIX + branch)) return null
  return repo.getCommit(repo.revparseSingle('HEAD'))
}

export function hasExtendedFlag(index: Index, path: string, flag: number): boolean {
  return ((index.getByPath(path)?.flagsExtended ?? 0) & flag) !== 0
}

export const isIntentToAdd = (index: Index, path: string) => hasExtendedFlag(index, path, INTENT_TO_ADD)

/** Returns the git directory that all work trees of the repository share. */
export function commonDir(repo: Repository): string {
  return resolve(repo.path(), readGitFile(repo.path(), 'commondir'))
}

/**
 * Returns a function that finds the entry of a path, for many paths of one commit: `Tree.getPath` parses the folders
 * above the file each time, which takes milliseconds for a folder of 10,000 files.
 */
export function entryFinder(repo: Repository, top: Tree): (path: string) => TreeEntry | null {
  const folders = new Map<string, Tree | null>([['.', top]])
  function treeOf(folder: string): Tree | null {
    const known = folders.get(folder)
    if (known !== undefined) return known
    const entry = treeOf(posix.dirname(folder))?.getName(posix.basename(folder))
    const tree = entry?.type() === 'Tree' ? repo.getTree(entry.id()) : null
    folders.set(folder, tree)
    return tree
  }
  return (path) => treeOf(posix.dirname(path))?.getName(posix.basename(path)) ?? null
}

/** Returns the path on disk of a repository-relative path. */
export function workTreePath(repo: Repository, path: string): string {
  return join(repo.workdir() ?? repo.path(), path)
}

/** Whether a branch can change what is at the absolute path, also by replacing a link that leads there. */
export function isBranchFile(repo: Repository, path: string): boolean {
  // No branch can have files in a folder named ".git".
  return stepsInside(workTreePath(repo, '.'), path).some(
    (step) => step !== '' && !step.split(sep).some((name) => /^\.git$/i.test(name)),
  )
}

/** The terminal opens in another folder, so the advice names the repository's. */
export function useTerminal(repo: Repository): string {
  return terminalAdvice(workTreePath(repo, '.'))
}

/** Whether the working tree is the folder `top`. The setting `core.worktree` can name any other folder. */
export function hasOwnFiles(repo: Repository, top: string): boolean {
  const workTree = workTreePath(repo, '.')
  // The links of some RAM disks can't be resolved.
  if (relative(workTree, top) === '') return true
  return existsSync(workTree) && realpathSync.native(workTree) === realpathSync.native(top)
}

/** Returns the content without carriage returns, which git may add or remove when it writes a text. */
export function withoutReturns(content: Uint8Array): Buffer {
  return Buffer.from(content.filter((byte) => byte !== CARRIAGE_RETURN))
}

/**
 * Throws if something at this path of the git directory is a link. The links of a received repository can lead to any
 * file of the user, which git would change.
 */
export function requireNoLink(repo: Repository, path: string): void {
  const link = findLink(path, lstatSync(path, { throwIfNoEntry: false }))
  if (link)
    throw new Error(
      `${link} is a link, through which git would change another file — if you want that, ${useTerminal(repo)}`,
    )
}

function findLink(
  path: string,
  entry: Pick<Stats, 'isSymbolicLink' | 'isDirectory'> | undefined,
): string | undefined {
  if (entry?.isSymbolicLink()) return path
  for (const child of entry?.isDirectory() ? listFolderSync(path) : []) {
    const link = findLink(join(path, child.name), child)
    if (link) return link
  }
  return undefined
}

/** Returns undefined if nothing is at the path. Links are not followed. */
export function statInWorkTree(repo: Repository, path: string): Stats | undefined {
  try {
    return lstatSync(workTreePath(repo, path))
  } catch (error) {
    if (isMissing(error) || errorCode(error) === 'ENOTDIR') return undefined
    throw error
  }
}

/** libgit2 takes its locks last, after it has already changed files, so they are checked beforehand. */
export function requireUnlocked(repo: Repository): void {
  const lock = LOCK_NAMES.map((name) => join(repo.path(), name)).find(existsSync)
  if (lock) throw new Error(`the repository is locked — if no other git is running, delete ${lock}`)
}

export function currentOperation(repo: Repository): GitOperation | undefined {
  const state = repo.state()
  if (state === 'Clean' || state === 'Bisect') return undefined
  if (state === 'Merge') return 'merge'
  if (state.startsWith('Revert')) return 'revert'
  return state.startsWith('CherryPick') ? 'cherry-pick' : 'rebase'
}

export function requireNoOperation(repo: Repository): void {
  const operation = currentOperation(repo)
  if (operation) throw new Error(`${operation} in progress — to finish or abort it, ${useTerminal(repo)}`)
}

/** `git stash pop` can leave conflicts, too, without an operation in progress. */
export function requireNoConflicts(index: Index): void {
  if (index.hasConflicts()) throw new Error('unresolved conflicts — resolve and stage them first')
}

/** Returns null for UTF-8, in which git stores all text. */
export function workTreeEncoding(repo: Repository, path: string): string | null {
  const encoding = repo.getAttr(path, 'working-tree-encoding')
  return typeof encoding === 'string' && !/^utf-?8$/i.test(encoding) ? encoding : null
}

/** libgit2 runs no external filters (such as Git LFS) and converts no encodings, so it would store or write the wrong content. */
export function filterRefusal(repo: Repository, path: string): string | null {
  const filter = repo.getAttr(path, 'filter')
  if (typeof filter === 'string')
    return `'${path}' needs the git filter '${filter}', which is not run here — ${useTerminal(repo)}`
  const encoding = workTreeEncoding(repo, path)
  if (encoding)
    return `'${path}' has the working-tree-encoding '${encoding}', which is not converted here — ${useTerminal(repo)}`
  return null
}

export function nestedRepoRefusal(repo: Repository, path: string): string {
  return `'${path}' is a repository of its own — ${terminalAdvice(workTreePath(repo, path))}`
}
