import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { refuse } from '@tarn-forge/common/ipc-result'
import { entriesOf, packagesFolderOf, validateMetadataRootCandidate } from './layout'

export const LOG_PREFIX = '[aot] ude bootstrap:'

/** An installation that is being unpacked, what a crash left of one, or one that a newer download has replaced. */
const NOT_INSTALLED = /\.(staging|previous)-\d+$/

/** Returns a path beside the folder that detection ignores. */
export function stagingFolderFor(folder: string): string {
  return `${folder}.staging-${Date.now()}`
}

/** Returns the path under which a replaced installation is kept. Detection ignores it, too. */
export function previousFolderFor(folder: string): string {
  const time = new Date().toISOString().replace(/\D/g, '')
  return `${folder}.previous-${time}`
}

/** The folder into which the platform's own tooling downloads metadata, one sub-folder per version. */
export function defaultUdeAssetsBaseDir(): string {
  return join(process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local'), 'Microsoft', 'Dynamics365')
}

/**
 * Returns the metadata root of the highest valid version in the assets folder, or null. Skips the folders for which
 * `isTaken` returns true.
 */
export async function detectUdeAssetsRoot(
  isTaken: (folder: string) => Promise<boolean>,
  assetsBaseDir = defaultUdeAssetsBaseDir(),
  log: (line: string) => void = console.log,
): Promise<string | null> {
  const candidates = [...entriesOf(assetsBaseDir)]
    .filter((entry) => entry.isDirectory() && !NOT_INSTALLED.test(entry.name))
    .map(({ name }) => ({ name, modifiedAt: modificationTime(join(assetsBaseDir, name)) }))
    .sort((a, b) => compareVersionDirNames(b.name, a.name) || b.modifiedAt - a.modifiedAt)
  for (const { name } of candidates) {
    const folder = join(assetsBaseDir, name)
    const check = (await isTaken(folder))
      ? refuse('another environment uses it')
      : await validateMetadataRootCandidate(folder)
    if (check.ok) return packagesFolderOf(folder)
    log(`${LOG_PREFIX} skipping ${folder} — ${check.reason}`)
  }
  return null
}

/** Compares the runs of digits as numbers, so "10.0.40" is above "10.0.9". A missing number counts as 0. */
function compareVersionDirNames(a: string, b: string): number {
  const [left, right] = [a.match(/\d+/g) ?? [], b.match(/\d+/g) ?? []]
  for (let index = 0; index < Math.max(left.length, right.length); index++) {
    const difference = Number(left[index] ?? 0) - Number(right[index] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

function modificationTime(folder: string): number {
  try {
    return statSync(folder).mtimeMs
  } catch {
    return 0
  }
}
