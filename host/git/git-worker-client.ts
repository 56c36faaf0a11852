import { Worker } from 'node:worker_threads'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { builtFile } from '../app-folder'
import { createWorkerClient } from '../workers/worker-client'
import type { GitWorkerMethods } from './git-protocol'

/** The thread starts, and libgit2 loads, with the first request. */
export function createGitWorkerClient() {
  return createWorkerClient<GitWorkerMethods>({
    name: 'git worker',
    startThread: () => new Worker(builtFile('git-worker.mjs')),
    onFailure: reportUnexpected,
  })
}
