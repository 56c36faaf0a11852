import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import type { FindToolchain } from '../environment/toolchain'
import type { BuildRecords } from './build-records'
import { guessOwner, type OwnerQuestion } from './package-owner'
import { hasSources } from './package-sources'

/**
 * Leaves out the packages of the metadata root that came compiled. A vendor's package can consist of descriptors and the
 * compiled output: a compile would replace that output, so nothing is written into such a package either. Where only the
 * developer can know whether a package came compiled, it is kept unless `inDoubt` says otherwise. A cancelled question
 * rejects with an `OwnerUnknownError`, and must cancel what the answer was for. Don't ask inside `changeFiles`.
 */
export type OmitPrebuilt = (packages: readonly string[], inDoubt?: 'ask' | 'omit') => Promise<string[]>

export function createPrebuiltFilter(
  findToolchain: FindToolchain,
  records: Pick<BuildRecords, 'hasBuilt'>,
  question: OwnerQuestion,
): OmitPrebuilt {
  return async (packages, inDoubt) => {
    const { folders } = findToolchain()
    // The descriptor can be in a repository, and the output in the VM's package store.
    const stores = [...new Set([folders.sources, folders.compiled])]
    async function isPrebuilt(name: string) {
      // Hundreds of packages can be checked at once, and listing a missing folder takes several times as long.
      const bins = stores.map((store) => join(store, name, 'bin')).filter((bin) => existsSync(bin))
      const outputs = await Promise.all(bins.map(listOrEmpty))
      if (outputs.every((files) => files.length === 0)) return false
      for (const store of stores) if (await hasSources(join(store, name)).catch(() => false)) return false
      // The developer may have deleted the last source, or not yet written the first one.
      if (await records.hasBuilt({ folders, module: name })) return false
      const owners = await Promise.all(stores.map((store) => guessOwner(join(store, name))))
      if (owners.includes('developer')) return false
      if (!owners.includes('unclear')) return true
      const isOwn = await question.find(join(folders.sources, name))
      return isOwn === undefined ? 'unclear' : !isOwn
    }
    const arePrebuilt = await Promise.all(packages.map(isPrebuilt))
    const kept: string[] = []
    for (const [index, name] of packages.entries()) {
      const isUnclear = arePrebuilt[index] === 'unclear'
      // One question after the other.
      if (isUnclear && inDoubt === 'ask') {
        if (await question.ask(join(folders.sources, name), name)) kept.push(name)
      } else if (isUnclear ? inDoubt !== 'omit' : !arePrebuilt[index]) kept.push(name)
    }
    return kept
  }
}

export async function refusePrebuilt(packageFolder: string, omitPrebuilt: OmitPrebuilt): Promise<void> {
  if ((await omitPrebuilt([packageFolder], 'ask')).length > 0) return
  throw new Error(
    `package "${packageFolder}" came compiled, without sources: a build would replace its code, so nothing is written into it — choose a model of your own`,
  )
}

const listOrEmpty = (folder: string) => listFolder(folder).catch(() => [])
