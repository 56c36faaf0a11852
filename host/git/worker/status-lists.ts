import type { GitChangeList, GitFileChange, GitFileStatus, GitStatusResult } from '../channels'

/** A path that is not the same in HEAD, the index and the working tree. */
export interface StatusRow {
  /** Ends with "/" for an untracked repository inside this one. */
  path: string
  inHead: boolean
  workTree: 'absent' | 'as-head' | 'changed'
  index: 'absent' | 'as-head' | 'as-work-tree' | 'distinct' | 'unmerged'
  /** Whether the file is there, but neither in the index nor ignored. */
  isUntracked?: boolean
  /** Which side of a conflict deleted the file. */
  deletedBy?: GitFileChange['deletedBy']
  /** Whether the file of a conflict is still the version that was checked out, because git couldn't merge it. */
  isNotMerged?: boolean
  /** Staged, but left out of the working tree by a sparse checkout. */
  isSparse?: boolean
}

/** More than anybody reads. Complete lists of tens of thousands of files would block the host at every save. */
const MAX_LISTED = 1000

const { compare } = new Intl.Collator()

/** Sorts the rows into the lists of a status. */
export function statusLists(rows: StatusRow[]): Pick<GitStatusResult, GitChangeList | 'omitted'> {
  const sorted = rows.toSorted((a, b) => compare(a.path, b.path))
  const list = (classify: (row: StatusRow) => GitFileStatus | null) =>
    sorted.flatMap((row): GitFileChange[] => {
      const status = row.index === 'unmerged' ? null : classify(row)
      return status ? [{ path: row.path, status }] : []
    })
  const lists: Record<GitChangeList, GitFileChange[]> = {
    files: list(classifyOverall),
    staged: list(classifyStaged),
    unstaged: list(classifyUnstaged),
    conflicts: sorted.filter(({ index }) => index === 'unmerged').map(toConflict),
  }
  const omitted: GitStatusResult['omitted'] = {}
  for (const name of Object.keys(lists) as GitChangeList[]) {
    const rest = lists[name].splice(MAX_LISTED)
    if (rest.length > 0) omitted[name] = rest.length
  }
  return { ...lists, ...(Object.keys(omitted).length > 0 && { omitted }) }
}

function toConflict({ path, deletedBy, workTree, isNotMerged }: StatusRow): GitFileChange {
  return {
    path,
    status: 'conflict',
    ...(deletedBy && { deletedBy }),
    ...(workTree === 'absent' && { isGone: true }),
    ...(isNotMerged && { isNotMerged }),
  }
}

export function classifyStaged({ inHead, index }: StatusRow): GitFileStatus | null {
  if (index === 'as-head' || index === 'unmerged') return null
  if (index === 'absent') return inHead ? 'deleted' : null
  return inHead ? 'modified' : 'added'
}

export function classifyUnstaged({ workTree, index, isUntracked }: StatusRow): GitFileStatus | null {
  if (index === 'absent') return isUntracked ? 'untracked' : null
  if (workTree === 'absent') return 'deleted'
  // A staged change may have been undone in the file, which is then as in HEAD.
  const differs = index === 'as-head' ? workTree === 'changed' : index !== 'as-work-tree'
  return differs ? 'modified' : null
}

function classifyOverall(row: StatusRow): GitFileStatus | null {
  const { inHead, workTree, index } = row
  // The next commit would still record what is staged.
  if (workTree === 'as-head' || (workTree === 'absent' && !inHead)) return classifyStaged(row)
  if (workTree === 'absent') return 'deleted'
  if (inHead) return 'modified'
  return index === 'absent' ? 'untracked' : 'added'
}
