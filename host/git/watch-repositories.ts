import { join, resolve } from 'node:path'
import { watchTree } from '../disk/watch-tree'
import { findRepo } from './find-repo'
import { readGitFile, resolveGitdir } from './worker/merge-state'

const GIT_DIR = '.git'
/** Git writes ORIG_HEAD when it moves a branch to another commit, and FETCH_HEAD when it has fetched. */
const HEAD_FILES = ['HEAD', 'ORIG_HEAD']
const STATE_FILES = new Set([
  ...HEAD_FILES,
  'index',
  'packed-refs',
  'FETCH_HEAD',
  // These exist as long as the operation is unfinished.
  ...['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply'],
])

/**
 * Watches the state of the repositories that enclose the folders, which commands in a terminal change, too. `watch`
 * replaces the folders of the call before. `onChanged` learns whether the files may be those of another commit.
 */
export function createRepositoryWatcher(onChanged: (change: { isHead: boolean }) => void) {
  /** By git directory, or by folder where there is none yet. */
  const watches = new Map<string, () => void>()
  let watchedFolders: string[] = []
  return { watch }

  function watch(folders: string[]) {
    watchedFolders = folders
    const starts = new Map<string, () => () => void>()
    for (const folder of folders) {
      const top = findRepo(folder)
      if (top) starts.set(join(top, GIT_DIR), () => watchRepository(top, onChanged))
      else starts.set(folder, () => watchForRepository(folder))
    }
    for (const [key, unwatch] of watches) {
      if (starts.has(key)) continue
      unwatch()
      watches.delete(key)
    }
    for (const [key, start] of starts) if (!watches.has(key)) watches.set(key, start())
  }

  /** Notices a `git init` or `git clone` in the folder. */
  function watchForRepository(folder: string) {
    return watchTree(folder, {
      includes: (name) => name === GIT_DIR,
      onChanged() {
        if (!findRepo(folder)) return
        watch(watchedFolders)
        onChanged({ isHead: false })
      },
    })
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
