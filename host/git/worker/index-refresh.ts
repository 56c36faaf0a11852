import { existsSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removeLeftoverSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { type Index, openRepository, type Repository } from 'es-git'
import { createRunFolder } from '../../disk/run-folder'
import { replaceIndex, withNamesOf } from './index-file'
import { conversionOf, setConversion } from './line-end-config'
import { commonDir, workTreePath } from './repository'

/**
 * Loads the index for a change that libgit2 writes, and returns it. Files that may have changed in the same second as the
 * index then get git's mark if their content differs from what is staged: without it, git would take them for unchanged.
 */
export function loadIndexForChange(repo: Repository): Index {
  const path = join(repo.path(), 'index')
  if (existsSync(path)) setIndexTime(path, statSync(path).mtimeMs)
  const index = repo.index()
  index.read(true)
  return index
}

/** Git compares whole seconds. libgit2 compares finer times, and would find too few files that are as new as the index. */
function setIndexTime(path: string, timeMs: number) {
  const seconds = Math.floor(timeMs / 1000)
  utimesSync(path, seconds, seconds)
}

/**
 * Lets `refresh` update the file sizes and timestamps that the index caches. libgit2 would overwrite whatever another
 * git staged during its scan, so `refresh` works on a copy, which replaces the index only if that is still unchanged.
 * `runReplacement` is for callers that don't own the repository yet.
 */
export async function refreshIndex(
  repo: Repository,
  refresh: (copy: Repository) => void,
  runReplacement: (replace: () => void) => unknown = (replace) => replace(),
): Promise<void> {
  const indexPath = join(repo.path(), 'index')
  let gitDir: string | undefined
  try {
    const { mtimeMs } = statSync(indexPath)
    const original = readFileSync(indexPath)
    gitDir = await createRunFolder('xpp-git-index-')
    // These files make the folder the git directory of a linked work tree, with the same files but its own index.
    const files = {
      HEAD: readFileSync(join(repo.path(), 'HEAD')),
      commondir: commonDir(repo).replaceAll('\\', '/'),
      gitdir: workTreePath(repo, '.git').replaceAll('\\', '/'),
      index: original,
    }
    for (const [name, content] of Object.entries(files)) writeFileSync(join(gitDir, name), content)
    setIndexTime(join(gitDir, 'index'), mtimeMs)

    setConversion(gitDir, conversionOf(repo.path()))
    refresh(await openRepository(gitDir, { noSearch: true }))
    const updated = readFileSync(join(gitDir, 'index'))
    if (updated.equals(original)) return
    const refreshed = withNamesOf(original, updated)
    await runReplacement(() =>
      replaceIndex(indexPath, (current) => (current.equals(original) ? refreshed : null)),
    )
  } catch {
    // A missing, locked or read-only index only leaves the cache stale, and the status reports a damaged one.
  } finally {
    if (gitDir) setConversion(gitDir, undefined)
    if (gitDir) removeLeftoverSync(gitDir, reportUnexpected)
  }
}
