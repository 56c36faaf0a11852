import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

interface PackageFile {
  name: string
  version: string
}

export const APPLICATION_NAME = 'tarn-forge'

/** The folder that holds the application's own package.json, whether the code runs from source or from the build. */
export const appFolder = findAppFolder(dirname(fileURLToPath(import.meta.url)))

export const appVersion = readPackage(appFolder).version

/** Returns the path of a build output, such as a worker, a page script or the page. */
export function builtFile(...segments: string[]): string {
  return join(appFolder, 'dist', 'app', ...segments)
}

function findAppFolder(start: string): string {
  let folder = start
  while (!existsSync(join(folder, 'package.json')) || readPackage(folder).name !== APPLICATION_NAME) {
    const parent = dirname(folder)
    if (parent === folder) throw new Error(`no application folder above ${start}`)
    folder = parent
  }
  return folder
}

function readPackage(folder: string): PackageFile {
  return JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as PackageFile
}
