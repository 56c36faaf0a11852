import type { Repository } from 'es-git'
import type { GitMergeInfo } from './merge-state'
import { headCommit } from './repository'

/**
 * Returns the paths whose staged version is the result of the merge in progress. If one were reset to HEAD, the merge
 * commit would undo what the other side has changed.
 */
export function mergeResults(repo: Repository, { merging, heads, conflicts }: GitMergeInfo): Set<string> {
  const paths = new Set(conflicts)
  const head = merging && headCommit(repo)
  if (!head) return paths
  const tree = head.tree()
  const headIndex = repo.mergeTrees(tree, tree, tree)
  for (const oid of heads) {
    // The same merge again, in memory; this follows renames, too.
    const merged = repo.mergeCommits(head, repo.getCommit(oid))
    const deltas = repo.diffIndexToIndex(headIndex, merged).deltas()
    for (let next = deltas.next(); !next.done; next = deltas.next())
      for (const file of [next.value.oldFile(), next.value.newFile()]) paths.add(file.path() ?? '')
  }
  return paths
}
