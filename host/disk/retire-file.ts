import { existsSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { removePath, removePathSync } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'

const MARK = '.done'

/**
 * Removes a file that the next start would act on, such as a journal. While another program has it open, an empty file
 * beside it marks it as done. Never throws.
 */
export function retireFile(path: string): void {
  try {
    removePathSync(path, { timeoutMs: 0 })
  } catch {
    try {
      writeFileSync(path + MARK, '')
    } catch (error) {
      reportUnexpected(error)
    }
    removeRetired(path)
  }
}

/** Lists the files with such names that are still to be acted on, and removes those that are done. */
export async function listUnretired(folder: string, pattern: RegExp): Promise<string[]> {
  const names = await readdir(folder).catch((error) => {
    if (isMissing(error)) return []
    throw error
  })
  return names
    .filter((name) => pattern.test(name))
    .map((name) => join(folder, name))
    .filter((path) => {
      if (!existsSync(path + MARK)) return true
      removeRetired(path)
      return false
    })
}

/** Removes the mark last. If the file stays in use, the next start tries again. */
function removeRetired(path: string) {
  removePath(path)
    .then(() => removePath(path + MARK))
    .catch(() => {})
}
