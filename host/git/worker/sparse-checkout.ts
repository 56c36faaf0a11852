import type { Index, Repository } from 'es-git'
import { readGitFile } from './merge-state'

/** Git's mark of an index entry whose file a sparse checkout leaves out. */
const SKIP_WORKTREE = 0x4000

/** Whether a sparse checkout leaves the file out, so that its absence is not a deletion. */
export function isSkipped(index: Index, path: string): boolean {
  return ((index.getByPath(path)?.flagsExtended ?? 0) & SKIP_WORKTREE) !== 0
}

/** Returns a test for whether git would leave out a file that is not in the index yet. */
export function sparseFilter(repo: Repository): (path: string) => boolean {
  const config = repo.config()
  if (!config.findBool('core.sparseCheckout')) return () => false
  // Other patterns than those of the cone mode can't be evaluated here.
  if (config.findBool('core.sparseCheckoutCone') === false) return () => true
  const lines = readGitFile(repo.path(), 'info/sparse-checkout').split(/\r?\n/)
  const foldersIn = (pattern: RegExp) => new Set(lines.flatMap((line) => pattern.exec(line)?.[1] ?? []))
  const included = foldersIn(/^\/(.+)\/$/)
  /** Only the files directly in these folders are checked out. */
  const parents = foldersIn(/^!\/(.+)\/\*\/$/)
  return (path) => {
    const names = path.split('/').slice(0, -1)
    const folders = names.map((_, position) => names.slice(0, position + 1).join('/'))
    const isIncluded = (folder: string, position: number) =>
      included.has(folder) && (!parents.has(folder) || position === names.length - 1)
    return folders.length > 0 && !folders.some(isIncluded)
  }
}

export function sparseRefusal(path: string): string {
  return `'${path}' is outside the sparse checkout — use git in the terminal`
}
