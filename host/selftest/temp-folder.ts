import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** Runs `use` with a new temporary folder, and removes the folder afterwards. */
export async function withTempFolder(area: string, use: (folder: string) => Promise<void>): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), `xpp-${area}-selftest-`))
  try {
    await use(folder)
  } finally {
    await removeFolder(folder)
  }
}

export async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).catch(() => {
    // Windows may still hold a file open. A leftover folder doesn't affect the checks that follow.
  })
}
