import type { GitFileChange, GitFileStatus, GitStatusResult } from '../channels'

/** A path that is not the same in HEAD, the index and the working tree. */
export interface StatusRow {
  /** Ends with "/" for an untracked repository inside this one. */
  path: string
  inHead: boolean
  workTree: 'absent' | 'as-head' | 'changed'
  index: 'absent' | 'as-head' | 'as-work-tree' | 'distinct' | 'unmerged'
}

const { compare } = new Intl.Collator()

/** Sorts the rows into the lists of a status. The paths in `conflicts` appear in no other list. */
export function statusLists(
  rows: StatusRow[],
  conflicts: string[],
): Pick<GitStatusResult, 'files' | 'staged' | 'unstaged' | 'conflicts'> {
  const conflicted = new Set(conflicts)
  const sorted = rows.filter(({ path }) => !conflicted.has(path)).sort((a, b) => compare(a.path, b.path))
  const list = (classify: (row: StatusRow) => GitFileStatus | null) =>
    sorted.flatMap((row): GitFileChange[] => {
      const status = classify(row)
      return status ? [{ path: row.path, status }] : []
    })
  return {
    files: list(classifyOverall),
    staged: list(classifyStaged),
    unstaged: list(classifyUnstaged),
    conflicts: [...conflicted].sort(compare).map((path) => ({ path, status: 'conflict' })),
  }
}

export function classifyStaged({ inHead, index }: StatusRow): GitFileStatus | null {
  if (index === 'as-head' || index === 'unmerged') return null
  if (index === 'absent') return inHead ? 'deleted' : null
  return inHead ? 'modified' : 'added'
}

function classifyUnstaged({ inHead, workTree, index }: StatusRow): GitFileStatus | null {
  if (index === 'absent') return inHead ? null : 'untracked'
  if (workTree === 'absent') return 'deleted'
  return workTree === 'changed' && index !== 'as-work-tree' ? 'modified' : null
}

function classifyOverall({ inHead, workTree, index }: StatusRow): GitFileStatus | null {
  if (workTree === 'as-head') return null
  if (workTree === 'absent') return inHead ? 'deleted' : null
  if (inHead) return 'modified'
  return index === 'absent' ? 'untracked' : 'added'
}
