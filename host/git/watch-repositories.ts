import { join, resolve } from 'node:path'
import { watchTree } from '../disk/watch-tree'
import { findRepo } from './find-repo'
import { readGitFile, resolveGitdir } from './worker/merge-state'

/** Git writes ORIG_HEAD when it moves a branch to another commit, and FETCH_HEAD when it has fetched. */
const HEAD_FILES = ['HEAD', 'ORIG_HEAD']
const STATE_FILES = new Set([...HEAD_FILES, 'index', 'packed-refs', 'MERGE_HEAD', 'FETCH_HEAD'])

/**
 * Watches the state of the repositories that enclose the folders, which commands in a terminal change, too. `watch`
 * replaces the folders of the call before. `onChanged` learns whether the files may be those of another commit.
 */
export function createRepositoryWatcher(onChanged: (change: { isHead: boolean }) => void) {
  const watches = new Map<string, () => void>()
  return {
    watch(folders: string[]) {
      const tops = new Set(folders.flatMap((folder) => findRepo(folder) ?? []))
      for (const [top, unwatch] of watches) {
        if (tops.has(top)) continue
        unwatch()
        watches.delete(top)
      }
      for (const top of tops) if (!watches.has(top)) watches.set(top, watchRepository(top, onChanged))
    },
  }
}

function watchRepository(top: string, onChanged: (change: { isHead: boolean }) => void): () => void {
  const gitDir = resolveGitdir(top)
  // A linked work tree has its own HEAD and index, and shares the branches.
  const commonDir = resolve(gitDir, readGitFile(gitDir, 'commondir'))
  const watchState = (folder: string) =>
    watchTree(folder, {
      includes: (name) => STATE_FILES.has(name),
      onChanged: (changes) =>
        onChanged({
          isHead:
            !changes || changes.some(({ path }) => HEAD_FILES.some((name) => path === join(folder, name))),
        }),
    })
  const unwatchers = [...new Set([gitDir, commonDir])].map(watchState)
  unwatchers.push(
    watchTree(join(commonDir, 'refs'), {
      includes: (name) => !name.endsWith('.lock'),
      onChanged: () => onChanged({ isHead: false }),
    }),
  )
  return () => {
    for (const unwatch of unwatchers) unwatch()
  }
}
