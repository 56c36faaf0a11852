import { existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { appFolder } from '../app-folder'

/** The sample metadata of a checkout; elsewhere a folder of the user's, made when it is missing. */
export function defaultAotRoot(application = appFolder, home = homedir()): string {
  const samples = join(application, 'samples')
  if (existsSync(samples)) return samples
  const folder = join(home, '.tarn-forge', 'aot')
  mkdirSync(folder, { recursive: true })
  return folder
}
