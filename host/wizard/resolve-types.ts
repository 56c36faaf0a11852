import { sameName } from '@tarn-forge/common/model-rules'
import { RECORD_FIELDS } from '@tarn-forge/common/record-members'
import type { DataType, ResolvedTypes } from '@tarn-forge/scaffolding/builders/builder'
import { fieldTypeOf } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import { EDT_TYPES, nodesOf } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf, type XmlNode, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import { typeOf } from '@tarn-forge/xml-metadata/write-xml'
import { DATA_SOURCE_TYPES, findDataSourceFields } from '../designer/data-source-fields'
import { findEdt, findElement, type MetadataAccess } from '../designer/related-elements'
import { readFields } from '../designer/table-fields'

const FIELD_CLASS = /^Ax(TableField|MapField|ViewFieldComputed|DataEntityViewUnmappedField)/
/** Ends the search for a field's type if views are based on each other in a cycle. */
const MAX_VIEW_DEPTH = 10

/**
 * Runs a builder with the types that it asks for. As long as a run asks for new names, these are read through the index
 * and the builder runs again. Rejects if the index can't be queried, rather than guess a type.
 */
export async function buildWithTypes<T>(
  access: MetadataAccess,
  build: (types: ResolvedTypes) => Promise<T>,
): Promise<T> {
  const wanted = new Map<string, () => Promise<unknown>>()
  const found = new Map<string, unknown>()
  const tables = new Map<string, Promise<XmlNode[]>>()

  function lookUp<T>(key: string, read: () => Promise<T>) {
    wanted.set(key, read)
    return found.get(key) as T | undefined
  }

  async function readFieldType(source: string, name: string, depth = 0): Promise<DataType | undefined> {
    const fields = tables.get(source) ?? readFields(access, source)
    tables.set(source, fields)
    const field = findByName(await fields, name) ?? (await findViewField(access, source, name))
    if (field?.DataField && field.table && depth < MAX_VIEW_DEPTH)
      return readFieldType(textOf(field.table), textOf(field.DataField), depth + 1)
    if (field) return typeOfField(access, field)
    const [, type] = Object.entries(RECORD_FIELDS).find(([system]) => sameName(system, name)) ?? []
    return type ? { baseType: type === 'str' ? 'string' : type } : undefined
  }

  const types: ResolvedTypes = {
    edt: (name) => lookUp(`edt ${name}`, () => findEdtOrEnum(access, name)),
    field: (table, name) => lookUp(`field ${table}.${name}`, () => readFieldType(table, name)),
    reportDesign: (report) => lookUp(`design of ${report}`, () => findReportDesign(access, report)),
    dataSourceFields: (table) => lookUp(`fields of ${table}`, () => findDataSourceFields(access, table)),
  }
  for (;;) {
    // A run without all types may also fail because of that.
    const [result] = await Promise.allSettled([build(types)])
    const missing = [...wanted].filter(([key]) => !found.has(key))
    if (missing.length > 0) {
      await Promise.all(missing.map(async ([key, read]) => found.set(key, await read())))
    } else if (result.status === 'rejected') throw result.reason
    else return result.value
  }
}

export async function findEdtOrEnum(access: MetadataAccess, name: string): Promise<DataType | undefined> {
  const edt = await findEdt(access, name)
  if (edt) return edt
  const record = await findElement(access, 'AxEnum', name, 'enum')
  return record && { baseType: 'enum', enumType: record.name, isEnum: true }
}

async function findReportDesign(access: MetadataAccess, name: string): Promise<string | undefined> {
  const report = (await findElement(access, 'AxReport', name, 'report'))?.raw?.AxReport
  const [design] = isNode(report) ? nodesOf(report.Designs, 'AxReportDesign') : []
  return design && textOf(design.Name)
}

/**
 * Returns the field of a view, entity or map. One that is bound to a field of a table or of another view also gets that
 * source's name as `table`.
 */
async function findViewField(
  access: MetadataAccess,
  view: string,
  name: string,
): Promise<XmlNode | undefined> {
  for (const [type, fieldTag] of DATA_SOURCE_TYPES) {
    const element = (await findElement(access, type, view, 'data source'))?.raw?.[type]
    const field = isNode(element) && findByName(nodesOf(element.Fields, fieldTag), name)
    if (!field) continue
    const source = textOf(field.DataSource)
    const query = textOf(element.Query)
    const table =
      findSourceTable(element.ViewMetadata, source) ??
      (query && findSourceTable((await findElement(access, 'AxQuery', query, 'query'))?.raw?.AxQuery, source))
    return { ...field, table: table || undefined }
  }
  return undefined
}

/** Returns the table of a query's data source, which can be inside another one. */
function findSourceTable(query: XmlValue | undefined, name: string): string | undefined {
  if (!isNode(query) || !isNode(query.DataSources)) return undefined
  const sources = Object.values(query.DataSources)
    .flatMap((value) => value ?? [])
    .filter(isNode)
  const source = findByName(sources, name)
  if (source) return textOf(source.Table)
  return sources.map((outer) => findSourceTable(outer, name)).find(Boolean)
}

function findByName(elements: readonly XmlNode[], name: string): XmlNode | undefined {
  return elements.find(({ Name }) => sameName(textOf(Name), name))
}

async function typeOfField(access: MetadataAccess, field: XmlNode): Promise<DataType | undefined> {
  const type = fieldTypeOf(field)
  const enumType = type.kind === 'enum' ? type.name : textOf(field.EnumType)
  if (enumType) return { baseType: 'enum', enumType }
  // Field classes and EDT classes end in the same type names. Older files have no class.
  const baseType = EDT_TYPES[typeOf(field)?.replace(FIELD_CLASS, 'AxEdt') ?? '']
  const edtName = textOf(field.ExtendedDataType)
  const edt = edtName && (!baseType || baseType === 'enum') ? await findEdt(access, edtName) : undefined
  return edt ?? (baseType ? { baseType } : undefined)
}
