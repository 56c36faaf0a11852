import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { builtFile } from '../app-folder'
import { createWorkerClient, WorkerEndedError } from '../workers/worker-client'
import { startWorkerProcess } from '../workers/worker-process'
import type { CallGit, GitWorkerMethods } from './git-protocol'
import { isInterrupted, releaseRepository } from './worker/interrupted-change'
import { resolveGitdir } from './worker/merge-state'

/**
 * Runs libgit2 in a process of its own, because a native library can crash. The process starts with the first request,
 * and again with the next one after a crash.
 */
export function createGitWorkerClient(program = builtFile('git-worker.mjs')) {
  const worker = createWorkerClient<GitWorkerMethods>({
    name: 'git process',
    startThread: () => startWorkerProcess(program),
    onFailure: reportUnexpected,
  })
  const request: CallGit = async (method, args) => {
    const gitDir = join(args.top, '.git')
    const createsGitDir = method === 'init' && !existsSync(gitDir)
    try {
      return await worker.request(method, args)
    } catch (error) {
      // Half a repository would count as one, and a second attempt would do nothing.
      if (error instanceof WorkerEndedError)
        await (createsGitDir ? removePath(gitDir) : repair(args.top)).catch(reportUnexpected)
      throw error
    }
  }
  return { request, stop: worker.stop }

  /** Removes the locks of the process that has just crashed, and completes or undoes its change of files. */
  async function repair(top: string) {
    const gitDir = resolveGitdir(top)
    await releaseRepository(gitDir, { minLockAgeMs: 0 })
    // Every request begins with the repair.
    if (isInterrupted(gitDir)) await worker.request('branches', { top })
  }
}
