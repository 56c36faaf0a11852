import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { parseJson } from '@tarn-forge/common/parse-json'
import { fieldsOf, isNonEmptyString, isStringArray } from '@tarn-forge/common/type-guards'
import { defaultUdeAssetsBaseDir } from './assets-folder'

/**
 * Returns the folders of Microsoft's packages that belong to a folder of the user's own packages. The platform's
 * tooling for UDE environments records them in its configurations; the newest one for the folder counts.
 */
export function platformFoldersOf(ownPackages: string, assetsBaseDir = defaultUdeAssetsBaseDir()): string[] {
  const folder = join(assetsBaseDir, 'XPPConfig')
  const configs = listConfigs(folder)
    .map((path) => ({ path, modifiedAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .sort((a, b) => b.modifiedAt - a.modifiedAt)
    .map(({ path }) => readConfig(path))
  const config = configs.find(
    ({ ModelStoreFolder: own }) => isNonEmptyString(own) && sameName(resolve(own), resolve(ownPackages)),
  )
  const references = isStringArray(config?.ReferencePackagesPaths) ? config.ReferencePackagesPaths : []
  return [config?.FrameworkDirectory, ...references].filter(isNonEmptyString)
}

function listConfigs(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => /\.json$/i.test(name))
    return names.map((name) => join(folder, name))
  } catch {
    return [] // Most machines have no such folder.
  }
}

function readConfig(path: string): Record<string, unknown> {
  try {
    return fieldsOf(parseJson(readFileSync(path, 'utf8').replace(/^\uFEFF/, '')))
  } catch {
    return {} // A configuration that can't be read describes no folder.
  }
}
