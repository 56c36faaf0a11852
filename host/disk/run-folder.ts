import { mkdir, mkdtemp, readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'

/**
 * Creates a temporary folder for one run of an operation that can take gigabytes. Before that, it removes the folders
 * with the same prefix that a crash left behind. Another copy of the application may be running the same operation, so
 * the name has the id of its process.
 */
export async function createRunFolder(prefix: string, base = tmpdir()): Promise<string> {
  await mkdir(base, { recursive: true })
  await removeAbandonedRunFolders(prefix, base)
  return mkdtemp(join(base, `${prefix}${process.pid}-`))
}

/** Removes the folders with this prefix that a crash left behind. */
export async function removeAbandonedRunFolders(prefix: string, base = tmpdir()): Promise<void> {
  for (const name of await readdir(base)) {
    if (!name.startsWith(prefix)) continue
    const processId = Number.parseInt(name.slice(prefix.length), 10)
    if (!isRunning(processId)) await removeRunFolder(join(base, name))
  }
}

/** Never rejects: a leftover only costs space. */
export async function removeRunFolder(folder: string): Promise<void> {
  await removePath(folder).catch(reportUnexpected)
}

export function isRunning(processId: number): boolean {
  try {
    // The numbers below 1 stand for groups of processes.
    return processId > 0 && process.kill(processId, 0)
  } catch (error) {
    return errorCode(error) === 'EPERM'
  }
}
