import type {
  GitBranchList,
  GitInitPreview,
  GitLogEntry,
  GitStatusResult,
  GitUnsharedCommits,
} from './channels'

/** What is missing comes from git's configuration. */
export interface GitAuthor {
  name?: string
  email?: string
}

/** `top` is the top folder of the repository. */
type Method<Args, Result> = { args: { top: string } & Args; result: Result }
type NoArgs = Record<never, never>

export interface RepositoryMethods {
  status: Method<NoArgs, GitStatusResult>
  /** Nothing is staged for a project that lacks other added elements than `dropped`. They are returned. */
  stage: Method<{ paths: string[]; dropped?: string[] }, { lost?: string[] }>
  stageAll: Method<NoArgs, unknown>
  unstage: Method<{ paths: string[] }, unknown>
  unstageAll: Method<NoArgs, { keptCount?: number }>
  discard: Method<{ paths: string[]; modified?: number[] }, { removed: string[] }>
  commit: Method<{ message: string; author: GitAuthor; branch?: string | null }, { oid: string }>
  branches: Method<NoArgs, Omit<GitBranchList, 'isRepo'>>
  checkout: Method<{ name: string; create: boolean }, { current: string; removed: string[] }>
  deleteBranch: Method<{ name: string; tip?: string }, unknown>
  unsharedCommits: Method<{ name?: string }, GitUnsharedCommits>
  log: Method<NoArgs, GitLogEntry[]>
  previewInit: Method<NoArgs, GitInitPreview>
  init: Method<{ seedGitignore: boolean; initialCommit: boolean; author: GitAuthor }, { commitOid?: string }>
}

export interface GitWorkerMethods extends RepositoryMethods {
  shutdown: { args: NoArgs; result: unknown }
}

export type CallGit = <M extends keyof RepositoryMethods>(
  method: M,
  args: RepositoryMethods[M]['args'],
) => Promise<RepositoryMethods[M]['result']>
