import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { StatusStore } from '../status/status-store'
import { findRepo } from './find-repo'
import { createGitWorkerClient } from './git-worker-client'
import { findShownRepository } from './shown-repository'
import { DISCARD_FOLDER, isInterrupted, isOwned, JOURNAL, SWITCH_FOLDER } from './worker/interrupted-change'
import { resolveGitdir } from './worker/merge-state'

/** The git process of a host that was killed finishes its change. Even one of thousands of files takes less. */
const MAX_WAIT_MS = 20_000
const POLL_MS = 50
/** A lost network drive must not delay the start. Its repositories are repaired by the first request for them. */
const MAX_SEARCH_MS = 2000

/**
 * Puts the repositories of both folders, and the one that source control shows, in order if the process was killed
 * while it changed files. Returns a sentence for the user about each.
 */
export async function repairRepositories(
  workspace: string | null,
  metadataRoot: string,
  { logLine }: Pick<StatusStore, 'logLine'>,
): Promise<string[]> {
  const tops = new Set<string>()
  const searches = [
    findRepo(metadataRoot),
    findRepo(workspace ?? ''),
    findShownRepository(workspace, metadataRoot).then((shown) => shown?.root),
  ]
  const found = Promise.all(searches.map(async (search) => tops.add((await search) ?? '')))
  await Promise.race([found, delay(MAX_SEARCH_MS, null, { ref: false })])
  const notices: string[] = []
  const deadline = Date.now() + MAX_WAIT_MS
  for (const top of [...tops].filter(Boolean)) {
    const gitDir = resolveGitdir(top)
    while (isInterrupted(gitDir) && isOwned(gitDir) && Date.now() < deadline) await delay(POLL_MS)
    if (!isInterrupted(gitDir) || isOwned(gitDir)) continue
    const wasSwitching = existsSync(join(gitDir, SWITCH_FOLDER))
    const wasDiscarding = existsSync(join(gitDir, DISCARD_FOLDER))
    const isDecided = existsSync(join(gitDir, DISCARD_FOLDER, JOURNAL))
    const worker = createGitWorkerClient()
    try {
      // Every request begins with the repair.
      const { current } = await worker.request('branches', { top })
      // If another git was used since then, the files are left as they are.
      const checkedOut = current === null ? 'no branch' : `'${current}'`
      if (wasSwitching)
        notices.push(`A branch switch in ${top} was interrupted; ${checkedOut} is checked out.`)
      if (wasDiscarding) {
        const outcome = isDecided ? 'it is complete now' : 'nothing was changed'
        notices.push(`Discarding changes in ${top} was interrupted; ${outcome}.`)
      }
    } catch (error) {
      reportUnexpected(error)
    }
    await worker.stop()
  }
  for (const notice of notices) logLine('aot', notice)
  return notices
}
