import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { cp, rename } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removeLeftoverSync, removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { retryRename } from '../disk/retry-if-locked'

type Environment = Record<string, string | undefined>

export interface DataFolders {
  /** Holds the settings and everything else that belongs to the user. */
  dataFolder: string
  /**
   * Holds the index, the browser's profile and downloaded updates. It differs from `dataFolder` only on Windows, where
   * companies copy that one at every logon or keep it on a network share, on which SQLite's write-ahead log fails.
   */
  localDataFolder: string
}

/**
 * Returns the application's per-user folders, creating them if needed. `XPP_DATA_FOLDER` overrides both. Throws a
 * message for the user if a folder can't be created or written to.
 */
export function openDataFolders(applicationName: string): DataFolders {
  const folders = dataFolderPaths(applicationName)
  for (const folder of Object.values(folders)) openFolder(folder)
  return folders
}

/** Creates the folder if needed. Throws a message for the user if it can't be created or written to. */
export function openFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    checkWritable(folder)
  } catch (error) {
    const isDenied = ['EACCES', 'EPERM', 'EROFS'].includes(errorCode(error))
    const reason = isDenied ? 'permission denied' : messageOf(error)
    throw new Error(
      `Tarnforge can't write to its data folder ${folder} (${reason}). Change the folder's permissions, or name another one in XPP_DATA_FOLDER.`,
      { cause: error },
    )
  }
}

export function dataFolderPaths(
  applicationName: string,
  environment: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  home = homedir(),
): DataFolders {
  const named = pathFromEnvValue(environment.XPP_DATA_FOLDER)
  if (!named && platform === 'win32') {
    return {
      dataFolder: join(environment.APPDATA || join(home, 'AppData', 'Roaming'), applicationName),
      localDataFolder: join(environment.LOCALAPPDATA || join(home, 'AppData', 'Local'), applicationName),
    }
  }
  const configuration =
    platform === 'darwin'
      ? join(home, 'Library', 'Application Support')
      : environment.XDG_CONFIG_HOME || join(home, '.config')
  const folder = named ? resolve(named) : join(configuration, applicationName)
  return { dataFolder: folder, localDataFolder: folder }
}

/**
 * Moves the index and the browser's profile out of the data folder, where earlier versions kept them. Returns the
 * profile's folder: the old one if it can't be moved now, because it holds the user's layout and bookmarks.
 */
export async function moveToLocalFolder({ dataFolder, localDataFolder }: DataFolders): Promise<string> {
  const profile = join(localDataFolder, 'browser')
  if (localDataFolder === dataFolder) return profile

  const oldIndex = join(dataFolder, 'aot-index')
  // An index that can't be moved is built again.
  await rename(oldIndex, join(localDataFolder, 'aot-index')).catch(() => removeInBackground(oldIndex))
  // Installers of earlier versions. One that is still running is locked, and is removed at the next start.
  removeInBackground(join(dataFolder, 'pending-update'))

  const oldProfile = join(dataFolder, 'browser')
  if (existsSync(profile) || !existsSync(oldProfile)) return profile
  try {
    await rename(oldProfile, profile).catch(() => copyFolder(oldProfile, profile))
    return profile
  } catch (error) {
    reportUnexpected(error)
    return oldProfile
  }
}

/** For a folder on another drive, which can't be renamed. The copy has its final name only once it is complete. */
async function copyFolder(from: string, to: string) {
  const incomplete = `${to}.incomplete`
  await removePath(incomplete)
  await cp(from, incomplete, { recursive: true })
  await retryRename(incomplete, () => rename(incomplete, to))
  removeInBackground(from)
}

/** Writes a file, because the folder's permissions don't tell: not on Windows, and not for administrators. */
function checkWritable(folder: string) {
  const file = join(folder, `write-test.${process.pid}`)
  writeFileSync(file, '')
  removeLeftoverSync(file, reportUnexpected)
}

function removeInBackground(folder: string) {
  removePath(folder).catch(reportUnexpected)
}
