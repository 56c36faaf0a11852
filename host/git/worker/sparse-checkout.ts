import { spawnSync } from 'node:child_process'
import { devNull } from 'node:os'
import type { Index, Repository } from 'es-git'
import { GIT_ENV, resolveGitExe } from '../../git-remote/git-process'
import { hasExtendedFlag } from './repository'

/** Git's mark of an index entry whose file a sparse checkout leaves out. */
const SKIP_WORKTREE = 0x4000
/** In a partial clone, git downloads the files of the branch. */
const SWITCH_TIMEOUT_MS = 5 * 60_000

/** Whether a sparse checkout leaves the file out, so that its absence is not a deletion. */
export function isSkipped(index: Index, path: string): boolean {
  return hasExtendedFlag(index, path, SKIP_WORKTREE)
}

export function isSparseCheckout(repo: Repository): boolean {
  return repo.config().findBool('core.sparseCheckout') === true
}

/** Switches to the branch with the system's git, because libgit2 would write the files that were left out. */
export function switchSparseFiles(repo: Repository, branch: string): void {
  const gitExe = resolveGitExe()
  if (!gitExe) throw new Error('switching branches in a sparse checkout needs git, which was not found')
  const { status, stderr, error } = spawnSync(
    gitExe,
    ['-c', `core.hooksPath=${devNull}`, '-c', 'core.fsmonitor=false', 'checkout', '--quiet', branch, '--'],
    {
      cwd: repo.workdir() ?? undefined,
      env: { ...process.env, ...GIT_ENV },
      encoding: 'utf8',
      timeout: SWITCH_TIMEOUT_MS,
      windowsHide: true,
    },
  )
  if (status !== 0) throw new Error(stderr?.trim() || error?.message || 'git could not switch the branch')
}

export function sparseRefusal(path: string): string {
  return `'${path}' is outside the sparse checkout — use git in the terminal`
}
