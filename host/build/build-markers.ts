// An incremental compile doesn't notice deleted sources and keeps their compiled output. The markers record each
// package's number of sources at its last full compile, so that a lower number can force another full one.
import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { parseJson } from '@tarn-forge/common/parse-json'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { readTextIfExists } from '../disk/regular-file'
import { replaceFileSync } from '../disk/replace-file'

export type StalenessCheck =
  | { kind: 'no-marker' }
  | { kind: 'deleted'; previousCount: number; currentCount: number }
  | { kind: 'ok'; sourceFileCount: number }

interface BuildMarkers {
  /** By package name. A value is `{ at, root, sourceFileCount }` unless the file is damaged. */
  lastFullCompile: Record<string, unknown>
}

/** The folders that the compiler writes, in lower case. "XppMetadata" holds a copy of every element. */
const OUTPUT_FOLDERS = new Set(['bin', 'xppmetadata'])

export function markersPathFor(dataFolder: string): string {
  return join(dataFolder, 'build-markers.json')
}

/** A missing or damaged file has no markers, which only costs a full compile. */
export function loadBuildMarkers(file: string): BuildMarkers {
  try {
    const { lastFullCompile } = fieldsOf(parseJson(readTextIfExists(file)))
    return { lastFullCompile: fieldsOf(lastFullCompile) }
  } catch (error) {
    reportUnexpected(error)
    return { lastFullCompile: {} }
  }
}

export async function detectDeletions(
  { lastFullCompile }: BuildMarkers,
  root: string,
  module: string,
): Promise<StalenessCheck> {
  const marker = [lastFullCompile[module], lastFullCompile[module.toLowerCase()]].find(isRecord)
  // Two roots can hold different sources of one package, and compile them into the same folder.
  const previousCount = marker?.root === root ? marker.sourceFileCount : undefined
  const folder = join(root, module)
  if (typeof previousCount !== 'number' || !existsSync(folder)) return { kind: 'no-marker' }
  const currentCount = await countSourceXmls(folder)
  return currentCount < previousCount
    ? { kind: 'deleted', previousCount, currentCount }
    : { kind: 'ok', sourceFileCount: currentCount }
}

export async function recordFullCompile(file: string, root: string, module: string): Promise<void> {
  const sourceFileCount = await countSourceXmls(join(root, module))
  // Loaded after the count, so that a marker removed meanwhile isn't written back.
  const { lastFullCompile } = loadBuildMarkers(file)
  const marker = { at: new Date().toISOString(), root, sourceFileCount }
  saveBuildMarkers(file, { lastFullCompile: { ...lastFullCompile, [module]: marker } })
}

/** Makes the package's next compile a full one. A rename needs this, because it leaves the count unchanged. */
export function forgetFullCompile(file: string, module: string): void {
  const markers = Object.entries(loadBuildMarkers(file).lastFullCompile)
  const kept = markers.filter(([name]) => !sameName(name, module))
  if (kept.length < markers.length) saveBuildMarkers(file, { lastFullCompile: Object.fromEntries(kept) })
}

/** Doesn't follow links. A folder that can't be listed counts 0, which errs towards a full compile. */
export async function countSourceXmls(folder: string): Promise<number> {
  const entries = await listFolder(folder).catch(() => [])
  let count = 0
  // One folder at a time: parallel listings complete together and would block the thread for their sum.
  for (const entry of entries) {
    const name = entry.name.toLowerCase()
    if (!entry.isDirectory()) count += name.endsWith('.xml') ? 1 : 0
    else if (!OUTPUT_FOLDERS.has(name)) count += await countSourceXmls(join(folder, entry.name))
  }
  return count
}

/** A failed write is logged and never fails the build. */
function saveBuildMarkers(file: string, markers: BuildMarkers) {
  try {
    mkdirSync(dirname(file), { recursive: true })
    replaceFileSync(file, JSON.stringify(markers, null, 2))
  } catch (error) {
    reportUnexpected(error)
  }
}
