// The worker thread that runs libgit2. The host sends it one request at a time.
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { parentPort } from 'node:worker_threads'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { WorkerReply } from '../../workers/worker-messages'
import type { GitWorkerMethods, RepositoryMethods } from '../git-protocol'
import { runGitMethod } from './git-methods'
import { prepareLineEndConfig } from './line-end-config'

type Request = {
  id: number
  method: keyof GitWorkerMethods
} & RepositoryMethods[keyof RepositoryMethods]['args']

if (!parentPort) throw new Error('the git worker is started as a worker thread')
const port = parentPort
if (process.platform === 'win32') await prepareLineEndConfig().catch(reportUnexpected)
const reply = (message: WorkerReply) => port.postMessage(message)

// es-git can't close a repository: its index and open pack files are released only by garbage collection, which
// doesn't see that native memory and would hardly ever run. Open pack files also block `git gc` on Windows.
setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')

port.on('message', async ({ id, method, ...args }: Request) => {
  try {
    reply({ id, result: method === 'shutdown' ? null : await runGitMethod(method, args) })
  } catch (error) {
    reply({ id, error: messageOf(error) })
  }
  setImmediate(collectGarbage)
})
