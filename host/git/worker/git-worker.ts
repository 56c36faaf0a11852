// The process that runs libgit2. The host sends it one request at a time. When the host has gone, the process ends after
// the current request.
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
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

if (!process.send) throw new Error('the git worker is started by the host')
if (process.platform === 'win32') await prepareLineEndConfig().catch(reportUnexpected)
// The host may have gone meanwhile.
const reply = (message: WorkerReply) => process.send?.(message, undefined, undefined, () => {})

// es-git can't close a repository: its index and open pack files are released only by garbage collection, which
// doesn't see that native memory and would hardly ever run. Open pack files also block `git gc` on Windows.
setFlagsFromString('--expose-gc')
const collectGarbage: () => void = runInNewContext('gc')

process.on('message', async ({ id, method, ...args }: Request) => {
  try {
    reply({ id, result: method === 'shutdown' ? null : await runGitMethod(method, args) })
  } catch (error) {
    reply({ id, error: messageOf(error) })
  }
  setImmediate(collectGarbage)
})
