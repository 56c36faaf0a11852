import type { ErrorResult, Result } from '@tarn-forge/common/ipc-result'

export type GitFileStatus = 'modified' | 'added' | 'deleted' | 'untracked' | 'conflict'

export interface GitFileChange {
  /** Relative to the repository's top folder, with "/" separators. */
  path: string
  status: GitFileStatus
  /** The side of a conflict that deleted the file, in git's terms. */
  deletedBy?: 'us' | 'them' | 'both'
  /** The conflicting file is not in the working tree, so staging the path accepts the deletion. */
  isGone?: true
  /** Git couldn't merge the file, such as an image. It still is the version that was checked out, without the other side's changes. */
  isNotMerged?: true
}

/** What git has not finished. Until then, commits are left to git in the terminal. */
export type GitOperation = 'merge' | 'rebase' | 'cherry-pick' | 'revert'

export type GitChangeList = 'files' | 'staged' | 'unstaged' | 'conflicts'

export interface GitStatusResult {
  isRepo: boolean
  /** The repository's top folder; without a repository, the folder that was asked about. */
  root: string
  branch: string | null
  /** The working tree against HEAD, for callers that only count changes. */
  files: GitFileChange[]
  /** The index against HEAD. */
  staged: GitFileChange[]
  /** The working tree against the index. */
  unstaged: GitFileChange[]
  /** These paths appear in no other list. */
  conflicts: GitFileChange[]
  merging: boolean
  operation?: GitOperation
  /** How many changes were left out of a list, since each holds only the first thousand. */
  omitted?: Partial<Record<GitChangeList, number>>
  /** Set when the changes could not be read; empty lists then don't mean "no changes". */
  error?: string
}

/** The repository that source control works on, in all views. */
export interface ShownRepository {
  root: string
  /** The folder that led to it: the workspace, the metadata root, or the packages that are linked into that root. */
  origin: 'workspace' | 'metadata' | 'packages'
  /** Whether other repositories have packages of the developer's own that are linked into the metadata root. */
  hasOthers: boolean
}

export interface RepositoryInfo extends ShownRepository {
  /** The active model, if its package is in no repository. */
  unversionedModel: string | null
}

export interface GitRequest {
  /** Any folder of the repository. Defaults to the one that source control shows. */
  root?: string
  paths?: string[]
  all?: boolean
  message?: string
  /** Elements that a resolved project may lack, though one side of the merge has added them. */
  dropped?: string[]
  /** A branch name. */
  name?: string
  create?: boolean
  /** The branch to commit to, or null on a detached HEAD. If another one is checked out, nothing is committed. */
  branch?: string | null
  /** The commit that the branch is expected to name. */
  tip?: string
  /** The response of "git:modified" when the user was asked. Files that have changed since are not discarded. */
  modified?: number[]
  seedGitignore?: boolean
  initialCommit?: boolean
}

export type GitUnstageResult = GitOpResult<{
  /** Results of a merge, rebase, cherry-pick or revert in progress, which stay staged: its commit needs them. */
  keptCount?: number
}>
export type GitOpResult<T = unknown> = { isRepo: boolean } & ErrorResult<T>
/** With `lost`, nothing was staged: the resolved project lacks these elements, which one side has added. */
export type GitStageResult = GitOpResult | { isRepo: boolean; ok: false; error: string; lost: string[] }
export type GitCommitResult = GitOpResult<{ oid: string }>

export interface GitBranchList {
  isRepo: boolean
  /** Null on a detached HEAD. Before the first commit it is not among `branches`. */
  current: string | null
  branches: string[]
  /** Branches that can't be deleted: a work tree has them checked out, or returns to them after a rebase or bisect. */
  inUse: string[]
}

/** The commits that no other branch, remote branch or tag leads to. */
export interface GitUnsharedCommits {
  /** The full id of the newest commit. */
  tip: string
  count: number
  /** The newest ones. */
  commits: GitLogEntry[]
}

export interface GitLogEntry {
  /** Abbreviated. */
  oid: string
  /** The first line. */
  message: string
  author: string
  /** ISO 8601, in UTC. */
  date: string
}

export interface GitLog {
  isRepo: boolean
  /** Newest first. */
  commits: GitLogEntry[]
}

export type GitInitResult = Result<{ already?: true; commitOid?: string }, { existingRepoRoot?: string }>

/** What the first commit of a new repository would hold. */
export interface GitInitPreview {
  /** The first few, relative to the folder. */
  files: string[]
  fileCount: number
  /** How many of the files are X++ elements. */
  elementCount: number
}

export interface GitPushes {
  /** Something has changed the state of a repository that the windows show: its index, a branch or the current commit. */
  'git:changed': () => void
}

export interface GitRequests {
  'git:status': (request: GitRequest) => GitStatusResult
  'git:commit': (request: GitRequest) => GitCommitResult
  'git:stage': (request: GitRequest) => GitStageResult
  'git:unstage': (request: GitRequest) => GitUnstageResult
  /** When each file was last changed, in milliseconds since the epoch. */
  'git:modified': (request: GitRequest) => number[]
  'git:discard': (request: GitRequest) => GitOpResult
  'git:branch': (request: GitRequest) => GitBranchList
  'git:checkout': (request: GitRequest) => GitOpResult<{ current: string }>
  'git:delete-branch': (request: GitRequest) => GitOpResult
  /** Of the branch `name`, or without a name of a detached HEAD. */
  'git:unshared-commits': (request: GitRequest) => GitUnsharedCommits
  'git:log': (request: GitRequest) => GitLog
  /** `root` is required here. */
  'git:init': (request: GitRequest) => GitInitResult
  /** Null if "git:init" would not create a repository in `root`. */
  'git:init-preview': (request: GitRequest) => GitInitPreview | null
  /** Returns those of the paths whose files have unsaved changes in any window. */
  'git:unsaved': (request: GitRequest) => string[]
  /** Converts an absolute path to one relative to the metadata root; null if the file is outside. */
  'git:metadata-path': (path: string) => string | null
  /** Null if there is no repository to show. */
  'git:repository': () => RepositoryInfo | null
}
