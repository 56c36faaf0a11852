import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'

/**
 * Creates a folder for the packages of one deploy, which can take gigabytes. Before that, it removes the folders that
 * a crash left behind. Another copy of the application may be deploying, so the name has the id of its process.
 */
export async function createRunFolder(base = join(tmpdir(), 'tarn-forge-ude')): Promise<string> {
  await mkdir(base, { recursive: true })
  for (const name of await readdir(base)) {
    const processId = Number(/^run-(\d+)-/.exec(name)?.[1])
    if (!isRunning(processId)) await removeRunFolder(join(base, name))
  }
  return mkdtemp(join(base, `run-${process.pid}-`))
}

/** Never rejects: a leftover only costs space. */
export async function removeRunFolder(folder: string): Promise<void> {
  // On Windows, files stay locked briefly after their process was killed.
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).catch(reportUnexpected)
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0)
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}
