import { basename } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { includesName } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import { relativeToMetadataRoot } from '../disk/inside'
import type { FindToolchain } from '../environment/toolchain'
import type { BuildRecords } from './build-records'

export interface MissingChangesDeps {
  getAotRoot(): string
  findToolchain: FindToolchain
  records: Pick<BuildRecords, 'findOutdated'>
  /** Adds the packages that the given ones reference, except those that came compiled. */
  withReferenced(packages: string[]): Promise<string[]>
  /** The URIs of the documents that have unsaved changes in any window. */
  unsavedDocuments(): Promise<string[]>
}

/** Describes the changes that the editors show, but that the compiled packages lack. */
export interface MissingChanges {
  /**
   * Describes what the compiled output of the packages, and of those that they reference, lacks; null if it is up to
   * date. With `builtSince`, only changes before that time count, as in `PackagePart`. Never rejects.
   */
  describe(packages: string[], builtSince?: number): Promise<string | null>
  /** Describes the unsaved files of these packages; null if there are none. Never rejects. */
  describeUnsaved(packages: string[]): Promise<string | null>
  /** Describes only what was saved since the last build of these packages, and of those that they reference. */
  describeUnbuilt(packages: string[]): Promise<string | null>
}

export function createMissingChanges(deps: MissingChangesDeps): MissingChanges {
  async function describeUnsaved(packages: string[]) {
    const names: string[] = []
    for (const uri of await deps.unsavedDocuments()) {
      const path = canonicalUriToFsPath(uri)
      const relPath = path && (await relativeToMetadataRoot(deps.getAotRoot(), path))
      if (relPath && includesName(packages, packageOfPath(relPath))) names.push(basename(relPath))
    }
    return names.length > 0 ? `without the unsaved changes of ${listNames(names)}` : null
  }

  async function describe(requested: string[], builtSince?: number) {
    const packages = await deps.withReferenced(requested)
    // A build has saved the files.
    const unsaved = builtSince === undefined ? await describeUnsaved(packages) : null
    return [unsaved, await describeOutdated(packages, builtSince)].filter(Boolean).join(' and ') || null
  }

  async function describeOutdated(packages: string[], builtSince?: number) {
    const unbuilt: string[] = []
    const { folders } = deps.findToolchain()
    for (const module of packages) {
      if (await deps.records.findOutdated({ folders, module, builtSince })) unbuilt.push(module)
    }
    return unbuilt.length > 0 ? `without the unbuilt changes in ${listNames(unbuilt)}` : null
  }

  const orNull = (description: Promise<string | null>) =>
    description.catch((error: unknown) => {
      reportUnexpected(error)
      return null
    })
  return {
    describeUnsaved: (packages) => orNull(describeUnsaved(packages)),
    describeUnbuilt: (packages) => orNull(deps.withReferenced(packages).then((all) => describeOutdated(all))),
    describe: (packages, builtSince) => orNull(describe(packages, builtSince)),
  }
}

/** Returns the package of a path that is relative to the metadata root. */
export function packageOfPath(relPath: string): string {
  return relPath.split(/[\\/]/)[0] ?? ''
}
