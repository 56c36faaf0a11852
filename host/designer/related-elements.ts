// Finds the other elements that a designer depends on.
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { ElementFilter, IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { EdtInfo } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import { readMetadata } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf } from '@tarn-forge/xml-metadata/object-tree'
import { readTextFile } from '../disk/text-file'
import { resolveElementPath } from './element-paths'

export interface MetadataAccess {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  /** Lists exact matches of `search` first. Rejects while the index isn't ready. */
  findElements(filter: ElementFilter): Promise<IndexElementRow[]>
  log(line: string): void
}

const MAX_FORM_EXTENSIONS = 200
/** Ends the search for an inherited enum type if EDTs extend each other in a cycle. */
const MAX_EDT_ANCESTORS = 20

/** Returns the extensions of a form in merge order, which is by name. A failed lookup is only logged. */
export async function readFormExtensions(access: MetadataAccess, formName: string) {
  const prefix = `${formName}.`
  const rows = await access
    .findElements({ type: 'AxFormExtension', search: prefix, limit: MAX_FORM_EXTENSIONS })
    .catch((error) => {
      access.log(`designer: cannot look up the extensions of ${formName}: ${messageOf(error)}`)
      return []
    })
  const extensions = await Promise.all(
    rows
      .filter(({ name }) => name.toLowerCase().startsWith(prefix.toLowerCase()))
      .sort((a, b) => a.name.localeCompare(b.name))
      .map(async (row) => {
        const xml = await readElement(access, row, 'extension')
        return xml === undefined ? [] : [{ name: row.name, xml }]
      }),
  )
  return extensions.flat()
}

/**
 * Returns undefined for an EDT that can't be found or read. Rejects if the index can't be queried: the EDT may well
 * exist, and a guessed base type would give a field the wrong column type.
 */
export async function findEdt(access: MetadataAccess, name: string, depth = 0): Promise<EdtInfo | undefined> {
  const [row] = await access.findElements({ type: 'AxEdt', search: name, limit: 1 }).catch((cause) => {
    throw new Error(`cannot look up the base type of EDT "${name}": ${messageOf(cause)}`, { cause })
  })
  if (row?.name.toLowerCase() !== name.toLowerCase()) return undefined
  const { baseType = 'unknown', raw } = readMetadata((await readElement(access, row, 'EDT')) ?? '')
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

async function readElement({ getAotRoot, log }: MetadataAccess, row: IndexElementRow, noun: string) {
  try {
    return await readTextFile(resolveElementPath(getAotRoot(), row.file_path))
  } catch {
    log(`designer: ${noun} ${row.name} unreadable — skipped`)
    return undefined
  }
}
