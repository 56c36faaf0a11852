import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { StatusStore } from '../status/status-store'
import { findRepo } from './find-repo'
import { createGitWorkerClient } from './git-worker-client'
import { resolveGitdir } from './worker/merge-state'
import { SWITCH_FOLDER } from './worker/undoable-switch'

/**
 * Puts the folders' repositories in order if the process was killed during a branch switch. Returns a sentence for the
 * user about each.
 */
export async function repairInterruptedSwitches(
  folders: string[],
  { logLine }: Pick<StatusStore, 'logLine'>,
): Promise<string[]> {
  const tops = new Set(folders.flatMap((folder) => findRepo(folder) ?? []))
  const interrupted = [...tops].filter((top) => existsSync(join(resolveGitdir(top), SWITCH_FOLDER)))
  if (interrupted.length === 0) return []
  const worker = createGitWorkerClient()
  const notices: string[] = []
  for (const top of interrupted) {
    try {
      // Every request begins with the repair.
      const { current } = await worker.request('branches', { top })
      notices.push(`A branch switch was interrupted. The files in ${top} are those of '${current}'.`)
    } catch (error) {
      reportUnexpected(error)
    }
  }
  await worker.stop()
  for (const notice of notices) logLine('aot', notice)
  return notices
}
