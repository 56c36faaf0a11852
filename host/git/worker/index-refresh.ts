import { readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removeLeftoverSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { openRepository, type Repository } from 'es-git'
import { createRunFolder } from '../../disk/run-folder'
import { replaceIndex } from './index-file'
import { conversionOf, setConversion } from './line-end-config'
import { commonDir, workTreePath } from './repository'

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
    // Git distrusts entries that are not older than the index file, so the copy must not be newer.
    const modified = Math.floor(mtimeMs) / 1000
    utimesSync(join(gitDir, 'index'), modified, modified)

    setConversion(gitDir, conversionOf(repo.path()))
    refresh(await openRepository(gitDir, { noSearch: true }))
    const refreshed = readFileSync(join(gitDir, 'index'))
    if (!refreshed.equals(original))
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
