import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { appFolder } from '../app-folder'

/** Returns the sample metadata in a source checkout, and otherwise the per-user folder. */
export function defaultAotRoot(application = appFolder, home = homedir()): string {
  const samples = join(application, 'samples')
  return existsSync(samples) ? samples : perUserAotRoot(home)
}

/** Returns the metadata folder below the user's home, created if missing. */
export function perUserAotRoot(home = homedir()): string {
  const folder = join(home, '.tarn-forge', 'aot')
  mkdirSync(folder, { recursive: true })
  return folder
}
