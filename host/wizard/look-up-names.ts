/*
 * Resolves a batch of name references at the same time and returns one answer for each, in the
 * order given. A reference with a table is checked as a field of that table, one without as an
 * element, optionally limited to certain types. Null marks a name that wasn't found. An empty
 * object means there is nothing to object to, and a field type is added when an EDT or enum of
 * that name gives one.
 */
import { sameName } from '@tarn-forge/common/model-rules'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { fieldTypeFor } from '@tarn-forge/scaffolding/builders/table-tree'
import type { MetadataAccess } from '../designer/related-elements'
import { readFieldNames } from '../designer/table-fields'
import type { FoundName, NameReference } from './channels'
import { findEdtOrEnum } from './resolve-types'

/** More elements than share one name. */
const MAX_NAMESAKES = 50

/** Looks up the names that a wizard's fields refer to. Returns null for each that the index doesn't know. */
export async function lookUpNames(value: unknown, access: MetadataAccess): Promise<(FoundName | null)[]> {
  // Holds promises instead of results, so that simultaneous references to one table share a single
  // read. The key is the spelling as given, so Car and car are read separately.
  const tables = new Map<string, ReturnType<typeof readFieldNames>>()
  return Promise.all((Array.isArray(value) ? value : []).map((item) => lookUp(readReference(item))))

  function lookUp({ name, types, table }: NameReference) {
    return table === undefined ? findElement(name, types) : findField(table, name)
  }

  async function findElement(name: string, types?: readonly string[]): Promise<FoundName | null> {
    const found = (await typesOf(name)).filter((type) => !types || types.includes(type))
    if (found.length === 0) return null
    const dataType = found.some((type) => /^Ax(Edt|Enum)$/.test(type)) && (await findEdtOrEnum(access, name))
    return dataType ? { fieldType: fieldTypeFor(dataType) } : {}
  }

  /** Only the fields of tables are checked: a missing table has its own warning. */
  async function findField(table: string, name: string): Promise<FoundName | null> {
    if (!(await typesOf(table)).includes('AxTable')) return {}
    const hasField = tables.get(table) ?? readFieldNames(access, table)
    tables.set(table, hasField)
    return (await hasField)(name) ? {} : null
  }

  async function typesOf(name: string): Promise<string[]> {
    const elements = await access.findElements({ search: name, limit: MAX_NAMESAKES })
    return elements.filter((element) => sameName(element.name, name)).map(({ type }) => type)
  }
}

/**
 * A `types` value that isn't a string array is dropped, which lets elements of every type match.
 */
function readReference(value: unknown): NameReference {
  const { name, types, table } = fieldsOf(value)
  return {
    name: optionalString(name)?.trim() ?? '',
    types: isStringArray(types) ? types : undefined,
    table: optionalString(table)?.trim(),
  }
}
