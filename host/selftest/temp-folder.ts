import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removePath } from '@tarn-forge/common/remove-path'

/** Runs `use` with a new temporary folder, and removes the folder afterwards. */
export async function withTempFolder(area: string, use: (folder: string) => Promise<void>): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), `xpp-${area}-selftest-`))
  try {
    await use(folder)
  } finally {
    await removeQuietly(folder)
  }
}

export async function removeQuietly(path: string): Promise<void> {
  await removePath(path).catch(() => {
    // Windows may still hold a file open. A leftover doesn't affect the checks that follow.
  })
}
