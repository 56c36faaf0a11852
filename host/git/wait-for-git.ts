import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { findGitdir, findRepo } from './find-repo'

/** Enough for a branch switch that changes thousands of files. */
const TIMEOUT_MS = 5000
const POLL_MS = 20

/** By path, the locks that have outlasted a wait. A crashed git leaves one, and some commits hold one for minutes. */
const ignoredLocks = new Map<string, number>()

/**
 * Waits while another git, such as that of a terminal, changes the files of the repository that `path` is in. It has
 * compared them before, so it would overwrite whatever is saved meanwhile.
 */
export async function waitForGit(path: string): Promise<void> {
  const top = await findRepo(dirname(path))
  if (!top) return
  const lock = join(await findGitdir(top), 'index.lock')
  const deadline = Date.now() + TIMEOUT_MS
  for (;;) {
    const id = await stat(lock).then(
      ({ ino }) => ino,
      () => undefined,
    )
    if (id === undefined) {
      // The next lock can get the same id.
      ignoredLocks.delete(lock)
      return
    }
    if (id === ignoredLocks.get(lock)) return
    if (Date.now() >= deadline) {
      ignoredLocks.set(lock, id)
      return
    }
    await new Promise((resolve) => setTimeout(resolve, POLL_MS))
  }
}
