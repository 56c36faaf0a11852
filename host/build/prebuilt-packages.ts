import { join } from 'node:path'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import type { FindToolchain } from '../environment/toolchain'
import type { BuildRecords } from './build-records'
import { hasSources } from './package-sources'

/**
 * Leaves out the packages of the metadata root that came compiled. A vendor's package can consist of descriptors and the
 * compiled output: a compile would replace that output, so nothing is written into such a package either.
 */
export type OmitPrebuilt = (packages: readonly string[]) => Promise<string[]>

export function createPrebuiltFilter(
  findToolchain: FindToolchain,
  records: Pick<BuildRecords, 'hasBuilt'>,
): OmitPrebuilt {
  return async (packages) => {
    const { folders } = findToolchain()
    // The descriptor can be in a repository, and the output in the VM's package store.
    const stores = [...new Set([folders.sources, folders.compiled])]
    async function isPrebuilt(name: string) {
      const outputs = await Promise.all(stores.map((store) => listOrEmpty(join(store, name, 'bin'))))
      if (outputs.every((files) => files.length === 0)) return false
      for (const store of stores) if (await hasSources(join(store, name)).catch(() => false)) return false
      // The developer may have deleted the last source, or not yet written the first one.
      return !(await records.hasBuilt({ folders, module: name }))
    }
    const arePrebuilt = await Promise.all(packages.map(isPrebuilt))
    return packages.filter((_name, index) => !arePrebuilt[index])
  }
}

export async function refusePrebuilt(packageFolder: string, omitPrebuilt: OmitPrebuilt): Promise<void> {
  if ((await omitPrebuilt([packageFolder])).length > 0) return
  throw new Error(
    `package "${packageFolder}" came compiled, without sources: a build would replace its code, so nothing is written into it — choose a model of your own`,
  )
}

const listOrEmpty = (folder: string) => listFolder(folder).catch(() => [])
