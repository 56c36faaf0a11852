// Finds the model folders that wizards may write into.
import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { sameName } from '@tarn-forge/common/model-rules'
import { validateName } from '@tarn-forge/common/validate-name'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import { withDiskCasing } from '../disk/inside'
import { listDescriptors, listOrEmpty, mayBePackage } from '../models/descriptors'
import type { WizardFile } from './channels'

const NOT_A_MODEL_FOLDER = /^(descriptor|bin|xppmetadata)$/i

/** Returns false for a Microsoft model. A folder without a descriptor of its own is judged by its package. */
export async function writableModelGate(
  root: string,
  packageFolder: string,
  modelFolder: string,
): Promise<boolean> {
  const { names } = await locate(root, [packageFolder, 'Descriptor'])
  const folder = join(root, ...names)
  const descriptors = (await namesIn(folder)).filter((name) => /\.xml$/i.test(name))
  const own = descriptors.find((name) => sameName(name, `${modelFolder}.xml`))
  const publisher = await firstPublisher(folder, own ? [own] : descriptors)
  return !isMicrosoftModel(own ? modelFolder : packageFolder, publisher)
}

/**
 * Returns the first menu of this name in a folder that wizards may write into. Descriptors are read only for the
 * packages that have such a menu, since reading all of them would take longer than the search.
 */
export async function findCustomMenuFile(root: string, menu: string): Promise<WizardFile | undefined> {
  if (validateName(menu)) return undefined
  const packages = listOrEmpty(root).filter(mayBePackage)
  // Other spellings matter only on a case-sensitive disk and take much longer to find, so they are tried last.
  for (const findIn of [findAsSpelled, findInAnyCase]) {
    for (const { name: packageFolder } of packages) {
      // Like the descriptor scan, this reads synchronously, which is several times faster, and yields in between.
      await setImmediate()
      for (const modelFolder of modelFoldersIn(join(root, packageFolder))) {
        const path = await findIn(join(root, packageFolder, modelFolder), ['AxMenu', `${menu}.xml`])
        if (!path || listDescriptors(root, packageFolder).length === 0) continue
        if (!(await writableModelGate(root, packageFolder, modelFolder))) continue
        const relPath = relative(root, path)
        return { relPath, fullPath: join(root, relPath) }
      }
    }
  }
  return undefined
}

/** Follows a path below the root regardless of letter case. The names that exist are returned as spelled on disk. */
export async function locate(root: string, path: string[]): Promise<{ names: string[]; exists: boolean }> {
  const names: string[] = []
  for (const name of path) {
    const entries = await namesIn(join(root, ...names))
    const found = entries.includes(name) ? name : entries.find((entry) => sameName(entry, name))
    if (found === undefined) return { names: [...names, ...path.slice(names.length)], exists: false }
    names.push(found)
  }
  return { names, exists: true }
}

async function findAsSpelled(folder: string, names: string[]): Promise<string | undefined> {
  const path = join(folder, ...names)
  return existsSync(path) ? withDiskCasing(path) : undefined
}

async function findInAnyCase(folder: string, path: string[]): Promise<string | undefined> {
  const { names, exists } = await locate(folder, path)
  return exists ? join(folder, ...names) : undefined
}

function modelFoldersIn(packagePath: string): string[] {
  return listOrEmpty(packagePath)
    .map(({ name }) => name)
    .filter((name) => !NOT_A_MODEL_FOLDER.test(name))
}

/** Searches the text instead of parsing it, so that a damaged descriptor still protects its model. */
async function firstPublisher(folder: string, descriptors: string[]): Promise<string | null> {
  for (const name of descriptors) {
    const text = await readFile(join(folder, name), 'utf8').catch(() => '')
    const publisher = /<Publisher>([^<]*)<\/Publisher>/.exec(text)?.[1]
    if (publisher !== undefined) return publisher
  }
  return null
}

/** A folder that can't be listed counts as empty; writing into it fails later, with the reason. */
function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => [])
}
