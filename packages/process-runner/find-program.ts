import { accessSync, constants, lstatSync, statSync } from 'node:fs'
import { extname, join } from 'node:path'

const DEFAULT_PATHEXT = '.COM;.EXE;.BAT;.CMD'

/**
 * Returns the path of an executable file, or undefined. A name without a folder is looked up on PATH, never in the
 * current folder. On Windows the extensions of PATHEXT are tried in order, unless the name already has one of them.
 */
export function findProgram(
  name: string,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const isWindows = platform === 'win32'
  const fileNames = isWindows ? withWindowsExtensions(name, env.PATHEXT || DEFAULT_PATHEXT) : [name]
  const canRun = (path: string) => isExecutable(path, isWindows)
  if (/[\\/]/.test(name)) return fileNames.find(canRun)
  return (env.PATH ?? env.Path ?? '')
    .split(isWindows ? ';' : ':')
    .map((folder) => (isWindows ? folder.replaceAll('"', '') : folder))
    .filter(Boolean)
    .flatMap((folder) => fileNames.map((fileName) => join(folder, fileName)))
    .find(canRun)
}

function withWindowsExtensions(name: string, pathExt: string): string[] {
  const extensions = pathExt
    .split(';')
    .map((extension) => extension.trim())
    .filter(Boolean)
  const given = extname(name).toUpperCase()
  if (extensions.some((extension) => extension.toUpperCase() === given)) return [name]
  return extensions.map((extension) => name + extension)
}

function isExecutable(path: string, isWindows: boolean): boolean {
  try {
    accessSync(path, constants.X_OK)
    // Programs from the Microsoft Store, often pwsh.exe, are on PATH as links that Node can't follow.
    return isWindows ? !lstatSync(path).isDirectory() : statSync(path).isFile()
  } catch {
    return false
  }
}
