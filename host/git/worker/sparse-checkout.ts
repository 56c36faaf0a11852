import type { Index, Repository } from 'es-git'
import { hasExtendedFlag, useTerminal } from './repository'

/** Git's mark of an index entry whose file a sparse checkout leaves out. */
const SKIP_WORKTREE = 0x4000

/** Whether a sparse checkout leaves the file out, so that its absence is not a deletion. */
export function isSkipped(index: Index, path: string): boolean {
  return hasExtendedFlag(index, path, SKIP_WORKTREE)
}

export function isSparseCheckout(repo: Repository): boolean {
  return repo.config().findBool('core.sparseCheckout') === true
}

export function sparseRefusal(repo: Repository, path: string): string {
  return `'${path}' is outside the sparse checkout — ${useTerminal(repo)}`
}
