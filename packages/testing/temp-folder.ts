import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { onTeardown } from './on-teardown'

/** Creates a temporary folder with the given files (relative path to text). It is removed at teardown. */
export function tempFolder(files: Record<string, string> = {}): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-forge-test-'))
  // On Windows, files stay locked briefly after the process that used them has exited.
  onTeardown(() => removePathSync(folder, { timeoutMs: 5000 }))
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
  return folder
}
