// Forms, views, data entities and queries bind fields and methods of tables. Their XML names the member and a data
// source, whose table is declared elsewhere in the same file, in the extended element or in a query.
import { type OpenElement, readElement } from './element-xml'
import { propertyWord } from './property-words'
import type { IndexElementRow } from './rows'
import { equalsAny, phrase } from './sql'
import type { IndexHandle } from './store'

export interface DataBinding {
  /** The name of the field or method. */
  name: string
  /** Its offset in the file's text. */
  at: number
  /** Null for a method of the form itself. */
  dataSource: string | null
  /** The tables of the data source, or the class of a service. There are two only for the fields of a join. */
  tables: string[]
}

/** Returns the text of an element file below the root, or null if it can't be read. */
type ReadFile = (filePath: string) => string | null

/** The fields of controls that can have a data source of their own, with the property that names it. */
const FIELD_SOURCES = new Map([
  ['FilterField', 'FilterDataSource'],
  ['PresenceDataField', 'PresenceDataSource'],
])
const SOURCE_PROPERTIES = new Set(['DataSource', 'JoinDataSource', ...FIELD_SOURCES.values()])
export const FIELD_PROPERTIES: ReadonlySet<string> = new Set([
  'DataField',
  'ReferenceField',
  'Field',
  'RelatedField',
  'GroupBy',
  'CountryRegionContextField',
  'CounterField',
  ...FIELD_SOURCES.keys(),
])
/**
 * The properties by which controls, and fields of views and entities, show the value of a method, and by which the
 * operations of services call one.
 */
export const METHOD_PROPERTIES = new Set(['DataMethod', 'ViewMethod', 'ComputedFieldMethod', 'Method'])
/** The elements that can have data sources, apart from their extensions. */
const BINDING_TYPES = ['AxForm', 'AxView', 'AxDataEntityView', 'AxQuery']
const EXTENSION_TYPES = [...BINDING_TYPES.map((type) => `${type}Extension`), 'AxQuerySimpleExtension']
const RELATED_TYPES = ['AxTable', 'AxTableExtension', 'AxEdt']
/** A query can be based on another. */
const MAX_QUERY_STEPS = 4
/** A full-text query visits each of its alternatives. */
const MAX_ALTERNATIVES = 200

/**
 * Returns the data source to which a property's field or method belongs, or "" if the element doesn't name it. `read`
 * returns the element's other properties.
 */
export function dataSourceBeside(property: string, read: (name: string) => string): string {
  return read(FIELD_SOURCES.get(property) ?? 'DataSource') || read('DataSource')
}

/** Returns the relative paths of the files that can bind the field of one of the tables. */
export function filesBindingField(index: IndexHandle, tables: string[], field: string): string[] {
  const hasField = hasAnyOf([...FIELD_PROPERTIES], [field])
  const hasTable = hasAnyOf(['Table'], tables)
  const found = elementsWith(index, [hasField, hasTable], [...BINDING_TYPES, ...EXTENSION_TYPES])
  const extensions = elementsWith(index, [hasField], EXTENSION_TYPES)
  if (extensions.length > 0) {
    const extended = elementsWith(index, [hasTable], BINDING_TYPES)
    const names = new Set(extended.map(({ name }) => name.toLowerCase()))
    found.push(...extensions.filter(({ name }) => names.has(extendedName(name).toLowerCase())))
  }
  const queries = elementsWith(index, [hasTable], ['AxQuery']).map(({ name }) => name)
  if (queries.length > 0) {
    found.push(...elementsWith(index, [hasField, hasAnyOf(['Query'], queries)], ['AxView']))
  }
  return [...new Set(found.map(({ file_path }) => file_path))]
}

/** Returns the relative paths of the tables and EDTs that can refer to the field of one of the tables. */
export function filesRelatedBy(index: IndexHandle, tables: string[], field: string): string[] {
  const conditions = [hasAnyOf(['RelatedField'], [field]), hasAnyOf(['RelatedTable', 'Table'], tables)]
  return elementsWith(index, conditions, RELATED_TYPES).map(({ file_path }) => file_path)
}

/**
 * Returns the relative paths of the reports that can have a data set from the class, table or query. Its query is
 * `SELECT * FROM Class.Table` or `SELECT * FROM Query`, and its fields have aliases such as `Table.1.Field`.
 */
export function reportsWithDataSetOf({ db }: IndexHandle, name: string): string[] {
  const queries = db
    .prepare<[string], string>(
      `SELECT term FROM property_vocabulary
       WHERE term > 'query=select' AND term < 'query=selecu' AND instr(term, ?) > 0`,
    )
    .pluck()
    .all(`_${name.toLowerCase()}`)
  const words = [...queries.map(phrase), `${phrase(propertyWord('Alias', `${name}.`))} *`]
  return db
    .prepare<[string], string>(
      `SELECT file_path FROM property_words CROSS JOIN elements e ON e.id = property_words.rowid
       WHERE property_words MATCH ? AND e.type = 'AxReport'`,
    )
    .pluck()
    .all(words.join(' OR '))
}

/**
 * Returns the relative paths of the files that bind a method with that name. A static method of a class is bound with
 * the name of its class: "Class::method".
 */
export function filesBindingMethod(index: IndexHandle, method: string, className: string | null): string[] {
  const types = [...BINDING_TYPES, ...EXTENSION_TYPES, 'AxService']
  const names = className === null ? [method] : [method, `${className}::${method}`, `${className}.${method}`]
  return elementsWith(index, [hasAnyOf([...METHOD_PROPERTIES], names)], types).map(
    ({ file_path }) => file_path,
  )
}

/** Returns the table and those that inherit its fields. */
export function tableAndDerived(index: IndexHandle, table: string): string[] {
  const tables = new Map([[table.toLowerCase(), table]])
  for (const base of tables.values()) {
    for (const { name } of elementsWith(index, [hasAnyOf(['Extends'], [base])], ['AxTable'])) {
      if (!tables.has(name.toLowerCase())) tables.set(name.toLowerCase(), name)
    }
  }
  return [...tables.values()]
}

/** Returns the tables that have the map. */
export function tablesWithMap(index: IndexHandle, map: string): string[] {
  return elementsWith(index, [hasAnyOf(['MappingTable'], [map])], ['AxTable']).map(({ name }) => name)
}

/** A full-text condition: one of the properties has one of the values. */
function hasAnyOf(properties: string[], values: string[]): string {
  const words = properties.flatMap((property) => values.map((value) => phrase(propertyWord(property, value))))
  return `(${words.slice(0, MAX_ALTERNATIVES).join(' OR ')})`
}

function elementsWith({ db }: IndexHandle, conditions: string[], types: string[]): IndexElementRow[] {
  const { sql, values } = equalsAny('e.type', types)
  return db
    .prepare<(string | number)[], IndexElementRow>(
      `SELECT e.name, e.type, e.model, e.file_path
       FROM property_words CROSS JOIN elements e ON e.id = property_words.rowid
       WHERE property_words MATCH ? AND ${sql}`,
    )
    .all(conditions.join(' AND '), ...values)
}

/** Returns the bindings of the methods in an element's text. */
export function readMethodBindings(index: IndexHandle, text: string, readFile: ReadFile): DataBinding[] {
  return readBindings(index, text, readFile, (property) => METHOD_PROPERTIES.has(property))
}

/** Returns the bindings of the fields with that name in an element's text. */
export function readFieldBindings(
  index: IndexHandle,
  text: string,
  readFile: ReadFile,
  field: string,
): DataBinding[] {
  const name = field.toLowerCase()
  /** What is around a part with the name of the field. */
  const around = new Set<OpenElement>()
  return readBindings(index, text, readFile, (property, value, container) => {
    if (value.toLowerCase() !== name) return false
    if (property === 'Name') for (let at = container.parent; at; at = at.parent) around.add(at)
    // A grid is grouped by a field only if none of its controls has the name.
    return FIELD_PROPERTIES.has(property) && !(property === 'GroupBy' && around.has(container))
  })
}

function readBindings(
  index: IndexHandle,
  text: string,
  readFile: ReadFile,
  isWanted: (property: string, value: string, container: OpenElement) => boolean,
): DataBinding[] {
  const found: { name: string; at: number; property: string; container: OpenElement }[] = []
  let serviceClass = ''
  const { sourcesOf, tableOf, tables } = readSources(
    index,
    text,
    readFile,
    (property, value, container, at) => {
      if (property === 'Class' && container.tag === 'AxService') serviceClass = value
      if (value === '' || !isWanted(property, value, container)) return
      found.push({ name: value, at: text.indexOf(value, text.indexOf('>', at)), property, container })
    },
  )
  return found.flatMap(({ name, at, property, container }) => {
    const sources = sourcesOf.get(container) ?? {}
    const dataSource =
      dataSourceBeside(property, (source) => sources[source] ?? '') || (sources.JoinDataSource ?? null)
    const named = dataSource === null ? [] : [tables().get(dataSource.toLowerCase()) ?? []].flat()
    // Both a control and a field of a view name their data source. Elsewhere, such as in the list of fields of a
    // form's data source, or in an index, the same property binds nothing.
    if (property === 'DataField' || property === 'ReferenceField') {
      return dataSource === null ? [] : { name, at, dataSource, tables: named }
    }
    if (METHOD_PROPERTIES.has(property)) {
      return { name, at, dataSource, tables: serviceClass === '' ? named : [serviceClass] }
    }
    // The parts of a query are inside their data source, unless they name another.
    let owner: OpenElement | null = container
    while (owner && !tableOf.has(owner)) owner = owner.parent
    const isJoin = container.tag === 'AxQuerySimpleDataSourceRelation'
    if (!owner) return named.length > 0 ? { name, at, dataSource, tables: named } : []
    const own = named.length > 0 && !isJoin ? [] : [tableOf.get(owner)!]
    return { name, at, dataSource: dataSource ?? owner.part?.name ?? null, tables: [...own, ...named] }
  })
}

/** Returns the table of a form's data source, or null. `text` is the XML of the form. */
export function tableOfDataSource(
  index: IndexHandle,
  text: string,
  readFile: ReadFile,
  dataSource: string,
): string | null {
  return readSources(index, text, readFile).tables().get(dataSource.toLowerCase()) ?? null
}

type PropertyListener = NonNullable<Parameters<typeof readElement>[1]>

function readSources(
  index: IndexHandle,
  text: string,
  readFile: ReadFile,
  onProperty: PropertyListener = () => {},
  steps = MAX_QUERY_STEPS,
) {
  const sourcesOf = new Map<OpenElement, Partial<Record<string, string>>>()
  const tableOf = new Map<OpenElement, string>()
  let query = ''
  const element = readElement(text, (property, value, container, at) => {
    if (SOURCE_PROPERTIES.has(property))
      sourcesOf.set(container, { ...sourcesOf.get(container), [property]: value })
    else if (property === 'Table') tableOf.set(container, value)
    else if (property === 'Query' && !container.parent) query = value
    else onProperty(property, value, container, at)
  })

  /** Returns the table of each data source, by its name in lower case. */
  function tables(): Map<string, string> {
    known ??= new Map([...sourcesElsewhere(), ...ownSources()])
    return known
  }
  let known: Map<string, string> | undefined

  function* ownSources(): Generator<[string, string]> {
    for (const [{ part }, table] of tableOf) if (part) yield [part.name.toLowerCase(), table]
  }

  function* sourcesElsewhere(): Generator<[string, string]> {
    if (!element || steps === 0) return
    const types = element.type.endsWith('Extension') ? BINDING_TYPES : ['AxQuery']
    const name = types === BINDING_TYPES ? extendedName(element.name) : query
    if (name === '') return
    const { sql, values } = equalsAny('type', types)
    const files = index.db
      .prepare<(string | number)[], { type: string; file_path: string }>(
        `SELECT type, file_path FROM elements WHERE name = ? AND ${sql}`,
      )
      .all(name, ...values)
    for (const { type, file_path } of files) {
      // A form and a view can have the same name.
      if (types === BINDING_TYPES && !element.type.startsWith(type)) continue
      const other = readFile(file_path)
      if (other !== null) yield* readSources(index, other, readFile, undefined, steps - 1).tables()
    }
  }

  return { sourcesOf, tableOf, tables }
}

/** The name of an extension is that of the extended element, a dot, and a suffix. */
function extendedName(name: string): string {
  return name.replace(/\..*/, '')
}
