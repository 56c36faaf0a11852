import type { GitChangeList, GitStatusResult } from '../../host/git/channels'

/** The number of changes, including those that the list leaves out. */
export function changeCount(status: GitStatusResult, list: GitChangeList): number {
  return status[list].length + (status.omitted?.[list] ?? 0)
}

/** The number of changed files, with those that have conflicts. */
export function changedFileCount(status: GitStatusResult): number {
  return changeCount(status, 'files') + changeCount(status, 'conflicts')
}
