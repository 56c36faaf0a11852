import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'

/** Runs the work with a temporary folder and removes the folder afterwards. */
export async function inTempFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-forge-bench-'))
  try {
    return await work(folder)
  } finally {
    removePathSync(folder)
  }
}
