import { basename } from 'node:path'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { includesName, sameName } from '@tarn-forge/common/model-rules'
import type { AotService } from '../aot/aot-service'
import type { BuildRecords } from '../build/build-records'
import { relativeToMetadataRoot } from '../disk/inside'
import type { FindToolchain } from '../environment/toolchain'

export interface UntestedChangesDeps extends Pick<AotService, 'getAotRoot' | 'aotIndexRequest'> {
  findToolchain: FindToolchain
  records: Pick<BuildRecords, 'findOutdated'>
  /** Adds the packages that the given ones reference, except those that came compiled. */
  withReferenced(packages: string[]): Promise<string[]>
  /** The URIs of the documents that have unsaved changes in any window. */
  unsavedDocuments(): string[]
}

/**
 * Tests run on the last build. Returns what it lacks of the classes' packages and the packages that they reference, or
 * null if it is up to date.
 */
export async function findUntestedChanges(
  classes: string[],
  deps: UntestedChangesDeps,
): Promise<string | null> {
  const found = await Promise.all(classes.map((name) => deps.aotIndexRequest('findElements', { name })))
  const files = found.flatMap((rows) => rows.filter(({ type }) => sameName(type, 'AxClass')))
  const packages = await deps.withReferenced([...new Set(files.map(({ file_path }) => packageOf(file_path)))])

  const unsaved: string[] = []
  for (const uri of deps.unsavedDocuments()) {
    const path = canonicalUriToFsPath(uri)
    const relPath = path && (await relativeToMetadataRoot(deps.getAotRoot(), path))
    if (relPath && includesName(packages, packageOf(relPath))) unsaved.push(basename(relPath))
  }
  const unbuilt: string[] = []
  const { folders } = deps.findToolchain()
  for (const module of packages) {
    if (await deps.records.findOutdated({ folders, module })) unbuilt.push(module)
  }
  const missing = [
    ...(unsaved.length > 0 ? [`without the unsaved changes of ${unsaved.join(', ')}`] : []),
    ...(unbuilt.length > 0 ? [`without the unbuilt changes in ${unbuilt.join(', ')}`] : []),
  ]
  return missing.join(' and ') || null
}

function packageOf(relPath: string): string {
  return relPath.split(/[\\/]/)[0] ?? ''
}
