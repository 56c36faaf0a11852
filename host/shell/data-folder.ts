import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'

type Environment = Record<string, string | undefined>

/** Returns the per-user application-data folder, creating it if needed. `XPP_DATA_FOLDER` overrides it. */
export function openDataFolder(applicationName: string): string {
  const folder = dataFolderPath(applicationName)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}

function dataFolderPath(
  applicationName: string,
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
): string {
  const named = pathFromEnvValue(environment.XPP_DATA_FOLDER)
  if (named) return resolve(named)
  if (platform === 'win32')
    return join(environment.APPDATA || join(home, 'AppData', 'Roaming'), applicationName)
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', applicationName)
  return join(environment.XDG_CONFIG_HOME || join(home, '.config'), applicationName)
}
