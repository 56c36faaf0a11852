// Finds the elements that still use the old name of a renamed or deleted part of another element.
import { join } from 'node:path'
import { COMMENTS_AND_STRINGS } from '@tarn-forge/common/ax-class-xml'
import { propertiesNaming } from '@tarn-forge/xml-metadata/designer/name-places'
import {
  filesBindingField,
  filesRelatedBy,
  readFieldBindings,
  reportsWithDataSetOf,
  tableAndDerived,
} from './data-bindings'
import { readElementFile } from './element-file'
import { type Element, readElement } from './element-xml'
import { elementModelOfFile, isMicrosoftModel, listModels } from './models'
import { findElements } from './queries'
import type { MemberKind, MemberUse } from './rows'
import { tokensOf } from './source-tokens'
import { phrase } from './sql'
import { type IndexHandle, readMeta } from './store'

/** More than a message can name. */
const MAX_USES = 50
/** More of one table are generated code. Each makes the search in every statement slower. */
const MAX_VARIABLES = 200
/** The user waits for the result, so a search for common names ends before it is complete. */
const MAX_MS = 1000

/** Returns the elements that use a member of an element. Incomplete for names that are very common. */
export function findMemberUses(
  index: IndexHandle,
  kind: MemberKind,
  owner: string,
  name: string,
): MemberUse[] {
  if (!isIdentifier(owner) || !isIdentifier(name)) return []
  return [...USE_FINDERS[kind](index, owner, name), ...findExtensionUses(index, kind, owner, name)]
}

const USE_FINDERS: Record<MemberKind, (index: IndexHandle, owner: string, name: string) => MemberUse[]> = {
  field: findFieldUses,
  dataSource: findDataSourceUses,
  control: findControlUses,
  enumValue: findEnumValueUses,
}

/** The type of the owner's extensions, the list of their changes to its members, and the properties that name one. */
const EXTENSION_PLACES: Record<MemberKind, { type: string; list: string; properties?: string[] }> = {
  field: { type: 'AxTableExtension', list: 'FieldModifications', properties: propertiesNaming('field') },
  dataSource: {
    type: 'AxFormExtension',
    list: 'DataSourceModifications',
    properties: propertiesNaming('dataSource'),
  },
  control: {
    type: 'AxFormExtension',
    list: 'ControlModifications',
    properties: ['Parent', 'PreviousSibling', ...propertiesNaming('control'), ...propertiesNaming('column')],
  },
  enumValue: { type: 'AxEnumExtension', list: 'ValueModifications' },
}

/** Returns the owner's extensions that refer to the member. */
function findExtensionUses(index: IndexHandle, kind: MemberKind, owner: string, name: string): MemberUse[] {
  const { type, list, properties } = EXTENSION_PLACES[kind]
  const files = index.db
    .prepare<string[], string>(
      'SELECT file_path FROM elements WHERE type = ? AND name > ? AND name < ? ORDER BY name',
    )
    .pluck()
    // A slash is the character after the dot.
    .all(type, `${owner}.`, `${owner}/`)
  const keys = properties?.join('|')
  // Changed properties and the settings of controls are lists of names and values.
  const listed = `<Name>(?:${keys})</Name>\\s*(?:<Type>\\w*</Type>\\s*)?<Value>${name}<`
  const reference = keys ? new RegExp(`<(?:${keys})>${name}<|${listed}`, 'i') : undefined
  const modified = new RegExp(`<AxExtensionModification>\\s*<Name>${name}<`, 'i')
  return collectUses(index, files, (_path, text) => {
    const start = text.indexOf(`<${list}>`)
    const modifications = start === -1 ? '' : text.slice(start, text.lastIndexOf(`</${list}>`))
    return reference?.test(text) || modified.test(modifications) ? [] : null
  })
}

/**
 * Returns the forms, queries, views and reports that bind the field, the tables related by it, and the elements whose
 * code reads it.
 */
function findFieldUses(index: IndexHandle, table: string, field: string): MemberUse[] {
  const tables = tableAndDerived(index, table).filter(isIdentifier)
  const bindingFiles = filesBindingField(index, tables, field)
  const relatedFiles = filesRelatedBy(index, tables, field)
  const reports = tables.flatMap((name) => reportsWithDataSetOf(index, name))
  const inReport = new RegExp(`<Alias>(?:${tables.join('|')})\\.\\d+\\.${field}\\b`, 'i')
  const codeFiles = [...filesNamed(index, tables), ...filesWithCode(index, [[field], tables])]
  const isBound = (text: string, type: string) =>
    // The data sources of a form list their fields, so a form over the table that has the name uses the field.
    type === 'AxForm' ||
    readFieldBindings(index, text, (path) => readFile(index, path), field).some((binding) =>
      binding.tables.some((bound) => tables.some((name) => isSame(name, bound))),
    )
  // The table's relations to itself are renamed with the field.
  const isItself = ({ type, name }: Element) => type === 'AxTable' && isSame(name, table)
  const files = [...bindingFiles, ...relatedFiles, ...reports, ...codeFiles]
  return collectUses(index, files, (path, text, element) => {
    const methods = methodsWith(element, fieldReader(element, tables, field))
    const isUse =
      methods.length > 0 ||
      (bindingFiles.includes(path) && isBound(text, element.type)) ||
      (reports.includes(path) && inReport.test(text)) ||
      (relatedFiles.includes(path) && !isItself(element) && hasRelation(text, tables, field))
    return isUse ? methods : null
  })
}

/** Returns the elements whose code names the form's data source or the variables that the platform makes for it. */
function findDataSourceUses(index: IndexHandle, form: string, dataSource: string): MemberUse[] {
  const variables = ['ds', 'q', 'qr'].map((suffix) => `${dataSource}_${suffix}`)
  const use = new RegExp(`\\b(?:${variables.join('|')}|${form}\\s*,\\s*${dataSource})\\b`, 'i')
  const files = [...filesNamed(index, [form]), ...filesWithCode(index, [[dataSource, ...variables], [form]])]
  // In the form's own code, the record has the name of its data source, unless a variable hides it.
  const record = new RegExp(`(?<![\\w.])${dataSource}\\s*\\.`, 'i')
  const hidden = declarationOf(dataSource)
  return collectUses(index, files, (_path, _text, element) => {
    const isForm = element.type === 'AxForm' && isSame(element.name, form)
    const usesRecord = (code: string) => isForm && record.test(code) && !hidden.test(code)
    const methods = methodsWith(element, (code) => use.test(code) || usesRecord(code))
    return methods.length > 0 ? methods : null
  })
}

/** Returns the elements whose code names the form's control, or reads the variable that the platform makes for it. */
function findControlUses(index: IndexHandle, form: string, control: string): MemberUse[] {
  const use = new RegExp(`\\b${form}\\s*,\\s*${control}\\b`, 'i')
  const variable = new RegExp(`(?<![\\w.:])${control}\\b(?!\\s*[\\w(:])`, 'i')
  const hidden = declarationOf(control)
  const isDeclared = (text: string) =>
    text
      .split(new RegExp(`<Name>${control}</Name>`, 'i'))
      .slice(1)
      .some((properties) => /^(?:\s*<(\w+)>[^<]*<\/\1>)*?\s*<AutoDeclaration>Yes</.test(properties))
  const files = [...filesNamed(index, [form]), ...filesWithCode(index, [[control], [form]])]
  return collectUses(index, files, (_path, text, element) => {
    const hasVariable = element.type === 'AxForm' && isSame(element.name, form) && isDeclared(text)
    const usesVariable = (code: string) => hasVariable && variable.test(code) && !hidden.test(code)
    const methods = methodsWith(element, (code) => use.test(code) || usesVariable(code))
    return methods.length > 0 ? methods : null
  })
}

/** Matches code that declares a variable of this name. */
function declarationOf(name: string): RegExp {
  return new RegExp(`\\w\\s+${name}\\s*[;,=)]`, 'i')
}

/** Returns the elements whose code has the value, such as "Status::Open". */
function findEnumValueUses(index: IndexHandle, enumName: string, value: string): MemberUse[] {
  const use = new RegExp(`\\b${enumName}\\s*::\\s*${value}\\b`, 'i')
  return collectUses(index, filesWithCode(index, [[enumName], [value]]), (_path, _text, element) => {
    const methods = methodsWith(element, (code) => use.test(code))
    return methods.length > 0 ? methods : null
  })
}

/** Whether a relation to one of the tables, or an EDT's reference to it, names the field. */
function hasRelation(text: string, tables: string[], field: string): boolean {
  const table = new RegExp(`<(?:Related)?Table>(?:${tables.join('|')})<`, 'i')
  const relatedField = new RegExp(`<RelatedField>${field}<`, 'i')
  // Each part ends where the next one begins, so the text is read only once, also in a damaged file.
  return text
    .split(/<(?=AxTableRelation[\s>]|AxEdtTableReference[\s>])/)
    .slice(1)
    .some((relation) => table.test(relation) && relatedField.test(relation))
}

/** An element's own code may not have its name. */
function filesNamed(index: IndexHandle, names: string[]): string[] {
  return names.flatMap((name) => findElements(index, name)).map((element) => element.file_path)
}

/** Returns the files whose code has a word of each group. */
export function filesWithCode({ db }: IndexHandle, groups: string[][]): string[] {
  const hasWord = `id IN (SELECT s.file_id FROM source_words CROSS JOIN source_slices s ON s.id = source_words.rowid
    WHERE source_words MATCH ?)`
  return db
    .prepare<string[], { file_path: string }>(
      `SELECT file_path FROM elements WHERE ${groups.map(() => hasWord).join(' AND ')}`,
    )
    .all(...groups.map((words) => words.map((word) => phrase(tokensOf(word).join(' '))).join(' OR ')))
    .map((row) => row.file_path)
}

/** Reads the files, those of the user's own models first. `methodsIn` returns null for a file without a use. */
export function collectUses(
  index: IndexHandle,
  files: string[],
  methodsIn: (path: string, text: string, element: Element) => string[] | null,
): MemberUse[] {
  const models = listModels(index)
  const names = new Set(models.map(({ name }) => name.toLowerCase()))
  const microsoft = new Set(
    models.flatMap(({ name, publisher }) => (isMicrosoftModel(name, publisher) ? name.toLowerCase() : [])),
  )
  const isMicrosoft = (path: string) => microsoft.has(elementModelOfFile(path, names).toLowerCase())
  const ordered = [...new Set(files)].sort((a, b) => Number(isMicrosoft(a)) - Number(isMicrosoft(b)))
  const end = performance.now() + MAX_MS
  const uses: MemberUse[] = []
  for (const path of ordered) {
    if (uses.length === MAX_USES || performance.now() > end) break
    const text = readFile(index, path)
    const element = text === null ? null : readElement(text)
    const methods = element && methodsIn(path, text!, element)
    if (methods) uses.push({ type: element.type, name: element.name, methods })
  }
  return uses
}

function readFile(index: IndexHandle, path: string): string | null {
  try {
    return readElementFile(join(readMeta(index, 'startedRoot') ?? '', path)).text
  } catch {
    return null // deleted since it was indexed
  }
}

/** Returns the names of the methods, or "classDeclaration", whose code passes the test. */
export function methodsWith({ declaration, methods }: Element, test: (code: string) => boolean): string[] {
  const sources = [{ name: 'classDeclaration', source: declaration ?? '' }, ...methods]
  return [...new Set(sources.flatMap(({ name, source }) => (test(withoutComments(source)) ? name : [])))]
}

function withoutComments(code: string): string {
  return code.replace(COMMENTS_AND_STRINGS, (text) => (text.startsWith('/') ? ' ' : '""'))
}

/** Returns a function that reports whether code of the element reads the field of one of the tables. */
function fieldReader(element: Element, tables: string[], field: string): (code: string) => boolean {
  const table = `(?:${tables.join('|')})`
  const all = [element.declaration ?? '', ...element.methods.map(({ source }) => source)].join('\n')
  const declared = new Set(
    Array.from(all.matchAll(new RegExp(`\\b${table}\\s+(\\w+)`, 'gi')), ([, name]) => name!.toLowerCase()),
  )
  const variables = [...declared].slice(0, MAX_VARIABLES)
  const isOwn =
    new RegExp(`^${table}$`, 'i').test(element.name) ||
    new RegExp(`tableStr\\(\\s*${table}\\s*\\)`, 'i').test(element.declaration ?? '')
  const buffer = `(?:${[...tables, ...variables, ...(isOwn ? ['this'] : [])].join('|')})`
  const ofBuffer = pattern(`\\b${buffer}\\s*\\.\\s*${field}\\b(?!\\s*\\()`) // custTable.Name
  const inArguments = pattern(`\\b${table}\\s*,\\s*${field}\\b`) // fieldNum(CustTable, Name)
  const inserted = pattern(`\\binsert_recordset\\s+${buffer}\\s*\\([^()]*\\b${field}\\b`) // insert_recordset custTable (Name)
  // Each has to follow the one before it in the same statement.
  const sequences = [
    // CustTable::find(account).Name
    [pattern(`\\b${table}\\s*::`), pattern(`\\)\\s*\\.\\s*${field}\\b(?!\\s*\\()`)],
    // select Name from custTable
    [
      /\b(?:select|update_recordset|insert_recordset)\b/gi,
      pattern(`[\\s,(]${field}\\b(?!\\s*[.(])`),
      pattern(`\\b${buffer}\\b`),
    ],
    // update_recordset custTable setting Name = ""
    [pattern(`\\bupdate_recordset\\s+${buffer}\\b`), pattern(`[\\s,]${field}\\s*=`)],
  ]
  return (code) =>
    code
      .split(';')
      .some(
        (statement) =>
          occursFrom(ofBuffer, statement, 0) !== -1 ||
          occursFrom(inArguments, statement, 0) !== -1 ||
          occursFrom(inserted, statement, 0) !== -1 ||
          sequences.some((parts) => occurInOrder(parts, statement)),
      )
}

const pattern = (source: string) => new RegExp(source, 'gi')

/** One pattern for all parts could take minutes, because it would try each place of one with each of the others. */
function occurInOrder(patterns: RegExp[], text: string): boolean {
  let end = 0
  return patterns.every((part) => (end = occursFrom(part, text, end)) !== -1)
}

/** Returns the end of the first match at or after an offset, or -1. */
function occursFrom(global: RegExp, text: string, from: number): number {
  global.lastIndex = from
  return global.test(text) ? global.lastIndex : -1
}

/** Other names occur only in damaged files, and can't be used in code. */
export function isIdentifier(name: string): boolean {
  return /^\w+$/.test(name)
}

function isSame(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
