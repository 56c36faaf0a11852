import { messageOf } from '@tarn-forge/common/ipc-result'

/** A received repository could otherwise change any files of the user. */
export const FOREIGN_FILES_TEXT =
  "the repository's setting core.worktree names another folder, whose files are not changed here"

/** The terminal opens in the metadata folder, so the advice names that of the repository. */
export const terminalAdvice = (folder: string) => `use git in the terminal, in ${folder}`

/** Explains why nothing was "pushed", for example. Null stands for a detached HEAD. */
export function otherBranchText(operation: string, current: string | null, expected: string | null): string {
  const nameOf = (branch: string | null) => (branch === null ? 'no branch' : `"${branch}"`)
  return `nothing was ${operation}: ${nameOf(current)} is checked out now, not ${nameOf(expected)}`
}

/** Explains the errors of libgit2 that the user can do something about. `top` is the repository's folder. */
export function gitErrorText(error: unknown, top: string): string {
  const message = messageOf(error)
  if (/ENOSPC|no space left/i.test(message)) return 'the disk is full'
  if (message.includes("extension: 'sdir'"))
    return `the repository has a sparse index, which can't be read here — run in ${top}: git sparse-checkout reapply --no-sparse-index`
  if (message.includes('extensions.partialclone'))
    return `the repository is a partial clone, which can't be read here — ${terminalAdvice(top)}`
  const untrusted = /^.*?repository path '(.+?)[\\/]?' is not owned by current user/s.exec(message)?.[1]
  if (untrusted) return untrustedRepositoryText(untrusted)
  return message.replace(/^libgit2 error: (.*?)(?:; class=.*)?$/s, '$1')
}

/** Git opens a repository of another account only if its folder is listed as safe. */
export function untrustedRepositoryText(path: string): string {
  // Git wants network folders in this form.
  const folder = path.startsWith('//') ? `%(prefix)/${path}` : path
  return `the repository belongs to another user account — if you trust it, run: git config --global --add safe.directory "${folder}"`
}
