import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { appFolder } from '../app-folder'

/** Returns the sample metadata in a source checkout, and otherwise a per-user folder, created if missing. */
export function defaultAotRoot(application = appFolder, home = homedir()): string {
  const samples = join(application, 'samples')
  if (existsSync(samples)) return samples
  const folder = join(home, '.tarn-forge', 'aot')
  mkdirSync(folder, { recursive: true })
  return folder
}
