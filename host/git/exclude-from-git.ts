import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { leadsOutside } from '../disk/inside'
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
    const { commonDir } = await findGitDirectories(top)
    const path = join(commonDir, 'info', 'exclude')
    // A received repository can have a link to any file of the user there.
    if (leadsOutside(commonDir, path)) return
    await mkdir(dirname(path), { recursive: true })
    const text = await readFile(path, 'utf8').catch((error: unknown) => {
      if (isMissing(error)) return ''
      throw error
    })
    if (text.split(/\r?\n/).includes(pattern)) return
    await appendFile(path, `${text === '' || text.endsWith('\n') ? '' : '\n'}${pattern}\n`)
  }).catch(reportUnexpected)
}
