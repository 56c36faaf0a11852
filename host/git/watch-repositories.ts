import { join } from 'node:path'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { watchTree } from '../disk/watch-tree'
import { findGitDirectories, findRepo, forgetFoundRepos, type GitDirectories } from './find-repo'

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
  const latest = createLatest()
  let watchedFolders: string[] = []
  return { watch }

  async function watch(folders: string[]) {
    const isCurrent = latest.begin()
    watchedFolders = folders
    const wanted = new Set<string>()
    await Promise.all(
      folders.map(async (folder) => {
        const top = await findRepo(folder)
        const directories = top ? await findGitDirectories(top) : null
        if (!isCurrent()) return
        const key = top ? join(top, GIT_DIR) : folder
        wanted.add(key)
        if (watches.has(key)) return
        watches.set(key, directories ? watchRepository(directories, onChanged) : watchForRepository(folder))
      }),
    )
    if (!isCurrent()) return
    for (const [key, unwatch] of watches) {
      if (wanted.has(key)) continue
      unwatch()
      watches.delete(key)
    }
  }

  /** Notices a `git init` or `git clone` in the folder. */
  function watchForRepository(folder: string) {
    return watchTree(folder, {
      includes: (name) => name === GIT_DIR,
      onChanged: () => void followNewRepository(folder).catch(reportUnexpected),
    })
  }

  async function followNewRepository(folder: string) {
    forgetFoundRepos()
    if (!(await findRepo(folder)) || !watchedFolders.includes(folder)) return
    await watch(watchedFolders)
    onChanged({ isHead: false })
  }
}

function watchRepository(
  { gitDir, commonDir }: GitDirectories,
  onChanged: (change: { isHead: boolean }) => void,
): () => void {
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
