import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** "dev" is a run from source, and "nsis" a copy that the installer set up. Only the latter updates itself. */
export type InstallKind = 'dev' | 'portable' | 'nsis'

/** The page that lists the latest release. A distributor replaces this placeholder before building. */
export const RELEASES_URL = 'https://tarnforge.example/releases/latest'

const UPDATER_CONFIG = 'app-update.json'

/** `portableExecutable` is what the launcher of the portable build passes in `XPP_PORTABLE_EXECUTABLE`. */
export function detectInstallKind(installFolder: string, portableExecutable?: string): InstallKind {
  const isPackaged = !existsSync(join(installFolder, 'host', 'main.ts'))
  if (!isPackaged) return 'dev'
  return !portableExecutable && findUpdaterConfig(installFolder) ? 'nsis' : 'portable'
}

/** Returns the path of the updater's configuration file, which the installer writes. */
export function findUpdaterConfig(installFolder: string): string | undefined {
  const candidates = [join(installFolder, 'resources', UPDATER_CONFIG), join(installFolder, UPDATER_CONFIG)]
  return candidates.find((path) => existsSync(path))
}
