import { readFileSync } from 'node:fs'
import { access, readFile, realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isToolFolder, sameName } from '@tarn-forge/common/model-rules'
import { type FolderEntry, listFolderSync } from '@tarn-forge/metadata-index/list-folder'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { ModelDescriptor, ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import { decodeText } from '../disk/text-file'
import { updateFile } from '../disk/update-file'
import type { RunTextTask } from '../text-tasks/text-tasks'
import type { ModelRecord } from './channels'

export interface DescriptorFile {
  /** The file name without its extension. */
  name: string
  packageFolder: string
  /** Relative to the metadata root, with "/". */
  descriptorPath: string
}

export interface ModelScan {
  /** Sorted by name. */
  models: ModelRecord[]
  /** Descriptor files that could not be read or parsed. */
  damaged: DescriptorFile[]
  /** Every name directly under the root, including files and links. */
  rootEntries: string[]
}

/**
 * A scan reads synchronously and yields to the event loop after this time. Descriptors are so small that asynchronous
 * reads, with five thread-pool round trips each, take several times as long.
 */
const TIME_SLICE_MS = 4

/**
 * The descriptors of the last scan, by their text. Parsing is most of a scan's cost and descriptors rarely change.
 * Every scan still reads every file, so an entry can't be stale.
 */
let lastParsed = new Map<string, ModelDescriptor | null>()

const compareNames = new Intl.Collator().compare

/** Loads the XML library on first use, since start-up doesn't need it. */
export const loadDescriptorFormat = () => import('@tarn-forge/xml-metadata/model-descriptor')

/** Reads every `<package>/Descriptor/*.xml`. Folders that can't be listed, including the root, count as empty. */
export async function scanModels(root: string): Promise<ModelScan> {
  const { parseModelDescriptor } = await loadDescriptorFormat()
  const entries = listOrEmpty(root)
  const models: ModelRecord[] = []
  const damaged: DescriptorFile[] = []
  const parsed: typeof lastParsed = new Map()
  let sliceStart = performance.now()
  for (const entry of entries.filter(mayBePackage)) {
    for (const file of listDescriptors(root, entry.name)) {
      const text = readOrEmpty(join(root, file.descriptorPath))
      const descriptor = lastParsed.get(text) ?? parseModelDescriptor(text, file.descriptorPath)
      parsed.set(text, descriptor)
      if (descriptor) models.push(toRecord(file, descriptor))
      else damaged.push(file)
      if (performance.now() - sliceStart < TIME_SLICE_MS) continue
      await setImmediate()
      sliceStart = performance.now()
    }
  }

  lastParsed = parsed
  markSharedFolders(models)
  models.sort((a, b) => compareNames(a.name, b.name) || compareNames(a.descriptorPath, b.descriptorPath))
  return { models, damaged, rootEntries: entries.map(({ name }) => name) }
}

/** Yields the valid descriptors with a wanted name, in listing order. */
export async function* readModels(
  root: string,
  isWanted = (_name: string) => true,
): AsyncGenerator<ModelRecord> {
  const { parseModelDescriptor } = await loadDescriptorFormat()
  let sliceStart = performance.now()
  for (const entry of listOrEmpty(root).filter(mayBePackage)) {
    for (const file of listDescriptors(root, entry.name).filter(({ name }) => isWanted(name))) {
      const descriptor = parseModelDescriptor(
        readOrEmpty(join(root, file.descriptorPath)),
        file.descriptorPath,
      )
      if (descriptor) yield toRecord(file, descriptor)
    }
    if (performance.now() - sliceStart < TIME_SLICE_MS) continue
    await setImmediate()
    sliceStart = performance.now()
  }
}

/** Reads only this model's descriptor. */
export async function readModel(root: string, model: string): Promise<ModelRecord | null> {
  for await (const record of readModels(root, (name) => sameName(name, model))) return record
  return null
}

/**
 * Returns the package folder of a model, or null if the root has no such model. A folder with the model's name is taken
 * for its package, so that usually no descriptor must be found.
 */
export async function findPackageOf(root: string, model: string): Promise<string | null> {
  const hasFolder = await access(join(root, model)).then(
    () => true,
    () => false,
  )
  return hasFolder ? model : ((await readModel(root, model))?.packageFolder ?? null)
}

/** Changes only the patched elements. Throws, and leaves the file untouched, if it is not a valid descriptor. */
export async function writeDescriptor(
  runTextTask: RunTextTask,
  root: string,
  descriptorPath: string,
  patch: ModelDescriptorPatch,
) {
  const path = join(root, descriptorPath)
  const bytes = await readFile(path)
  const oldText = bytes.toString('utf8')
  let newText: string
  try {
    // This rejects other encodings, which a rewrite would corrupt. Its result lacks the byte-order mark.
    decodeText(bytes, path)
    newText = await runTextTask('updateModelDescriptor', oldText, patch)
  } catch (error) {
    throw new Error(`${damagedDescriptorMessage(descriptorPath)} (${messageOf(error)})`, { cause: error })
  }
  await updateFile({ path, oldText, newText })
}

export function damagedDescriptorMessage(descriptorPath: string): string {
  return `descriptor "${descriptorPath}" is not a parseable AxModelInfo document — it was left untouched`
}

/** Packages are often kept in a repository and linked into the root. */
export function mayBePackage(entry: FolderEntry): boolean {
  return !entry.isFile() && !isToolFolder(entry.name)
}

/** Some Windows drives can't resolve links, and have none. */
export const realPathOf = (path: string) => realpath(path).catch(() => path)

export function listOrEmpty(folder: string): FolderEntry[] {
  try {
    return listFolderSync(folder)
  } catch {
    return [] // Many top-level folders, such as bin, have no Descriptor folder.
  }
}

export function readOrEmpty(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return '' // A locked or vanished file is reported as damaged.
  }
}

export function listDescriptors(root: string, packageFolder: string): DescriptorFile[] {
  return listOrEmpty(join(root, packageFolder, 'Descriptor'))
    .filter((entry) => (entry.isFile() || entry.isSymbolicLink()) && /\.xml$/i.test(entry.name))
    .map(({ name }) => ({
      name: name.slice(0, -'.xml'.length),
      packageFolder,
      descriptorPath: `${packageFolder}/Descriptor/${name}`,
    }))
}

function toRecord(file: DescriptorFile, descriptor: Omit<ModelDescriptor, 'name'>): ModelRecord {
  const publisher = descriptor.publisher ?? null
  return {
    ...file,
    displayName: descriptor.displayName ?? null,
    description: descriptor.description ?? null,
    customization: descriptor.customization ?? null,
    publisher,
    layer: descriptor.layer ?? null,
    id: descriptor.id ?? null,
    module: descriptor.module ?? null,
    version: descriptor.version ?? null,
    moduleReferences: [...descriptor.moduleReferences],
    microsoft: isMicrosoftModel(file.name, publisher),
    ownsFolder: sameName(file.packageFolder, file.name),
    sharedFolder: false,
  }
}

function markSharedFolders(models: ModelRecord[]) {
  const firstInFolder = new Map<string, ModelRecord>()
  for (const model of models) {
    const folder = model.packageFolder.toLowerCase()
    const first = firstInFolder.get(folder)
    if (first) first.sharedFolder = model.sharedFolder = true
    else firstInFolder.set(folder, model)
  }
}
