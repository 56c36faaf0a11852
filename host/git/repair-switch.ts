import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { findRepo } from './find-repo'
import { createGitWorkerClient } from './git-worker-client'
import { resolveGitdir } from './worker/merge-state'
import { SWITCH_FOLDER } from './worker/undoable-switch'

/** Puts the folder's repository in order if the process was killed during a branch switch. Returns a sentence about it. */
export async function repairInterruptedSwitch(folder: string): Promise<string[]> {
  const top = findRepo(folder)
  if (!top || !existsSync(join(resolveGitdir(top), SWITCH_FOLDER))) return []
  const worker = createGitWorkerClient()
  try {
    // Every request begins with the repair.
    const { current } = await worker.request('branches', { top })
    return [`A branch switch was interrupted. The files are those of '${current}'.`]
  } catch (error) {
    reportUnexpected(error)
    return []
  } finally {
    await worker.stop()
  }
}
