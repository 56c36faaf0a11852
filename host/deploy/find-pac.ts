import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { findProgram } from '@tarn-forge/process-runner'

const VERSION_FOLDER = /^Microsoft\.PowerApps\.CLI\./i

/**
 * Returns the path of the Power Platform CLI. Its Windows installer puts only `pac.cmd` on PATH, which needs a shell
 * and can lose the exit code, so the newest `pac.exe` installed beside that file is used instead.
 */
export function findPac(env = process.env, platform = process.platform): string | undefined {
  if (platform !== 'win32') return findProgram('pac', env, platform)
  const program = findProgram('pac.exe', env, platform)
  const launcher = findProgram('pac.cmd', env, platform)
  if (program || !launcher) return program

  const folder = dirname(launcher)
  return readdirSync(folder)
    .filter((name) => VERSION_FOLDER.test(name))
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((name) => join(folder, name, 'tools', 'pac.exe'))
    .find((path) => existsSync(path))
}
