import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { findProgram } from '@tarn-forge/process-runner'

const VERSION_FOLDER = /^Microsoft\.PowerApps\.CLI\./i

/**
 * Returns the path of the Power Platform CLI that comes first on PATH. The .NET tool is a `pac.exe` there. The Windows
 * installer puts only `pac.cmd` on PATH, which needs a shell and can lose the exit code, so the newest `pac.exe`
 * installed beside that file is used instead.
 */
export function findPac(env = process.env, platform = process.platform): string | undefined {
  if (platform !== 'win32') return findProgram('pac', env, platform)
  const first = findProgram('pac', { ...env, PATHEXT: '.exe;.cmd' }, platform)
  if (!first || /\.exe$/i.test(first)) return first
  // An uninstalled version can leave its launcher behind.
  return newestBeside(first) ?? findProgram('pac.exe', env, platform)
}

function newestBeside(launcher: string): string | undefined {
  const folder = dirname(launcher)
  return readdirSync(folder)
    .filter((name) => VERSION_FOLDER.test(name))
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((name) => join(folder, name, 'tools', 'pac.exe'))
    .find((path) => existsSync(path))
}
