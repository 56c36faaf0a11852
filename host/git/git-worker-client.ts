import { SHARE_ENV, Worker } from 'node:worker_threads'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { builtFile } from '../app-folder'
import { createWorkerClient } from '../workers/worker-client'
import type { GitWorkerMethods } from './git-protocol'

/** The thread starts, and libgit2 loads, with the first request. */
export function createGitWorkerClient() {
  return createWorkerClient<GitWorkerMethods>({
    name: 'git worker',
    // libgit2 reads the environment of the process, which a thread can only change if it shares it.
    startThread: () => new Worker(builtFile('git-worker.mjs'), { env: SHARE_ENV }),
    onFailure: reportUnexpected,
  })
}
