// Finds the other elements that a designer or wizard depends on.
import { messageOf } from '@tarn-forge/common/ipc-result'
import { includesName, sameName } from '@tarn-forge/common/model-rules'
import type { ElementFilter, IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { EdtInfo } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import { nodesOf } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf } from '@tarn-forge/xml-metadata/object-tree'
import type { AotService } from '../aot/aot-service'
import { readTextFile } from '../disk/text-file'
import type { HostContext } from '../host-context'
import { resolveElementPath } from './element-paths'

export interface MetadataAccess extends Pick<HostContext, 'runTextTask'> {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  /** The model of the element that refers to the others. If other models have elements of the same name, its own count. */
  model?: string
  /** Lists exact matches of `search` first. Rejects while the index isn't ready. */
  findElements(filter: ElementFilter): Promise<IndexElementRow[]>
  log(line: string): void
}

/** Looks elements up in the index. */
export function metadataAccess(
  { getAotRoot, aotIndexRequest }: Pick<AotService, 'getAotRoot' | 'aotIndexRequest'>,
  runTextTask: HostContext['runTextTask'],
  log: (line: string) => void,
): MetadataAccess {
  const findElements = async (filter: ElementFilter) => (await aotIndexRequest('elements', filter)).elements
  return { getAotRoot, runTextTask, findElements, log }
}

const MAX_EXTENSIONS = 200
/** Ends the search for an inherited enum type if EDTs extend each other in a cycle. */
const MAX_EDT_ANCESTORS = 20

/** Returns an element's extensions of one type in merge order, which is by name. A failed lookup is only logged. */
export async function readExtensions(access: MetadataAccess, type: string, baseName: string) {
  const prefix = `${baseName}.`
  const [rows, bases] = await Promise.all([
    access.findElements({ type, search: prefix, limit: MAX_EXTENSIONS }),
    access.findElements({ type: type.replace(/Extension$/, ''), search: baseName, limit: MAX_EXTENSIONS }),
  ]).catch((error) => {
    access.log(`designer: cannot look up the extensions of ${baseName}: ${messageOf(error)}`)
    return [[], []]
  })
  const owners = bases.filter(({ name }) => sameName(name, baseName)).map(({ model }) => model)
  const { model: ownModel = '' } = access
  // A model that has an element of this name itself extends that one.
  const isOther = (model: string) =>
    includesName(owners, ownModel) && includesName(owners, model) && !sameName(model, ownModel)
  const extensions = await Promise.all(
    rows
      .filter(({ name, model }) => name.toLowerCase().startsWith(prefix.toLowerCase()) && !isOther(model))
      .sort((a, b) => a.name.localeCompare(b.name))
      .map(async (row) => {
        const xml = await readElement(access, row, 'extension')
        return xml === undefined ? [] : [{ name: row.name, model: row.model, xml }]
      }),
  )
  return extensions.flat()
}

/**
 * Returns undefined for an EDT that can't be found or read. Rejects if the index can't be queried: the EDT may well
 * exist, and a guessed base type would give a field the wrong column type.
 */
export async function findEdt(access: MetadataAccess, name: string, depth = 0): Promise<EdtInfo | undefined> {
  const found = await findElement(access, 'AxEdt', name, 'EDT').catch((cause) => {
    throw new Error(`cannot look up the base type of EDT "${name}": ${messageOf(cause)}`, { cause })
  })
  const { baseType = 'unknown', raw } = found ?? {}
  const edt = raw?.AxEdt
  if (baseType === 'unknown' || !isNode(edt)) return undefined
  if (baseType !== 'enum') return { baseType }

  const enumType = textOf(edt.EnumType)
  if (enumType) return { baseType, enumType }
  const parentName = textOf(edt.Extends)
  const parent =
    parentName && depth < MAX_EDT_ANCESTORS ? await findEdt(access, parentName, depth + 1) : undefined
  return { baseType, enumType: parent?.enumType }
}

/** Returns how many values a field of this EDT holds: more than one if the EDT, or one that it extends, is an array. */
export async function findArrayLength(access: MetadataAccess, name: string, depth = 0): Promise<number> {
  const edt = (await findElement(access, 'AxEdt', name, 'EDT'))?.raw?.AxEdt
  if (!isNode(edt)) return 1
  const further = nodesOf(edt.ArrayElements, 'AxEdtArrayElement').length
  const parentName = textOf(edt.Extends)
  if (further > 0 || !parentName || depth >= MAX_EDT_ANCESTORS) return further + 1
  return findArrayLength(access, parentName, depth + 1)
}

/** Returns the types of the menu items with this name, in the order "Display", "Action", "Output". */
export async function findMenuItemTypes(access: MetadataAccess, name: string): Promise<string[]> {
  const types = ['Display', 'Action', 'Output']
  const rows = await Promise.all(
    types.map((type) => access.findElements({ type: `AxMenuItem${type}`, search: name, limit: 1 })),
  ).catch((error) => {
    access.log(`designer: cannot look up the type of menu item ${name}: ${messageOf(error)}`)
    return []
  })
  return types.filter((_, index) => rows[index]?.[0]?.name.toLowerCase() === name.toLowerCase())
}

/** Returns undefined for an element that can't be found or read. `noun` names its kind in the log. */
export async function findElement(access: MetadataAccess, type: string, name: string, noun: string) {
  const [row] = await access.findElements({ type, search: name, preferredModel: access.model, limit: 1 })
  if (row?.name.toLowerCase() !== name.toLowerCase()) return undefined
  const xml = await readElement(access, row, noun)
  return xml === undefined ? undefined : access.runTextTask('readMetadata', xml)
}

async function readElement({ getAotRoot, log }: MetadataAccess, row: IndexElementRow, noun: string) {
  try {
    return await readTextFile(resolveElementPath(getAotRoot(), row.file_path))
  } catch {
    log(`designer: ${noun} ${row.name} unreadable — skipped`)
    return undefined
  }
}
