import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { findGitDirectories, findRepo } from './find-repo'

/** Overlapping calls would add the same line twice. */
const enqueue = createTaskQueue()

/**
 * Makes git ignore a file of local state in every folder of the repository that `folder` is in, for this user only.
 * Untracked files that are ignored block no pull and no branch switch. Does nothing outside a repository, and never
 * rejects.
 */
export async function excludeFromGit(folder: string, file: string): Promise<void> {
  const pattern = `**/${file}`
  await enqueue(async () => {
    const top = await findRepo(folder)
    if (!top) return
    const info = join((await findGitDirectories(top)).commonDir, 'info')
    await mkdir(info, { recursive: true })
    const path = join(info, 'exclude')
    const text = await readFile(path, 'utf8').catch((error: unknown) => {
      if (isMissing(error)) return ''
      throw error
    })
    if (text.split(/\r?\n/).includes(pattern)) return
    await appendFile(path, `${text === '' || text.endsWith('\n') ? '' : '\n'}${pattern}\n`)
  }).catch(reportUnexpected)
}
