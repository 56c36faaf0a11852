import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Commit, Index, Repository, Tree } from 'es-git'
import type { GitOperation } from '../channels'
import { type GitMergeInfo, readGitFile } from './merge-state'
import { currentOperation, headCommit } from './repository'

/** The files that name the commit to apply. */
const PICKED_HEADS: Record<Exclude<GitOperation, 'merge'>, string> = {
  rebase: 'REBASE_HEAD',
  'cherry-pick': 'CHERRY_PICK_HEAD',
  revert: 'REVERT_HEAD',
}

/**
 * Returns the paths whose staged version is the result of the merge, rebase, cherry-pick or revert in progress. If one
 * were reset to HEAD, the operation's commit would lack that change; that of a merge would even undo it.
 */
export function operationResults(repo: Repository, { heads, conflicts }: GitMergeInfo): Set<string> {
  const paths = new Set(conflicts)
  const head = headCommit(repo)
  if (!head) return paths
  const tree = head.tree()
  const headIndex = repo.mergeTrees(tree, tree, tree)
  // The same operation again, in memory; this follows renames, too.
  const merged = heads.map((oid) => repo.mergeCommits(head, repo.getCommit(oid)))
  for (const result of [...merged, ...pick(repo, head)]) {
    const deltas = repo.diffIndexToIndex(headIndex, result).deltas()
    for (let next = deltas.next(); !next.done; next = deltas.next())
      for (const file of [next.value.oldFile(), next.value.newFile()]) paths.add(file.path() ?? '')
  }
  return paths
}

/** Returns nothing unless a single commit is being applied to HEAD. */
function pick(repo: Repository, head: Commit): Index[] {
  const operation = currentOperation(repo)
  if (!operation || operation === 'merge') return []
  const oid = readGitFile(repo.path(), PICKED_HEADS[operation])
  // A rebase that has stopped for the user to edit a commit has already applied it.
  if (!oid || existsSync(join(repo.path(), 'rebase-merge', 'amend'))) return []
  const parents = repo.revwalk().push(oid).simplifyFirstParent()
  parents.next()
  const parent = parents.next()
  if (!parent) return []
  const [before, after] = [parent, oid].map((id) => repo.getCommit(id).tree()) as [Tree, Tree]
  return [
    operation === 'revert'
      ? repo.mergeTrees(after, head.tree(), before)
      : repo.mergeTrees(before, head.tree(), after),
  ]
}
