import { LineStarts } from '@tarn-forge/common/line-starts'
import { RECORD_FIELDS, RECORD_METHODS } from '@tarn-forge/common/record-members'
import { COPIES_LAST, candidateFilesForExtensionOf, findElements } from '@tarn-forge/metadata-index'
import type { Element, ElementPart } from '@tarn-forge/metadata-index/element-xml'
import { keepEachWhileUnchanged, keepWhileUnchanged } from '@tarn-forge/metadata-index/keep-while-unchanged'
import { parseParameters, readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import { parseXpp, type XppNode, type XppTree } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { declaredNames } from './code-position'
import type { FormPart } from './form-part'
import {
  locateName,
  locationOf,
  type NamedRow,
  openElementOf,
  readIndexedFile,
  type WorkspaceIndex,
} from './workspace'

/** A member of a type, from the index, from an open document, or built into the platform. */
export interface Member {
  name: string
  /** A part is one that only intrinsic functions name, such as an index or a control. */
  kind: 'method' | 'field' | 'enumMember' | 'part'
  /** The type of the XML element that declares a field or a part. */
  partType?: string
  /** The signature of a method, or the type and name of a field. Null if not known. */
  declaration: string | null
  /** The name of the type that declares it. */
  owner: string
  /** For a method that a form declares. */
  formPart?: FormPart
  /** Whether it is accessed with "::". */
  isStatic: boolean
  /** Whether any code can name a field of a class. By default, only the class, its subclasses and extensions can. */
  isPublic?: boolean
  /** Whether only the class that declares a field can name it. The signature of a method has its own modifiers. */
  isPrivate?: boolean
  /** The type of its value or of what it returns. Null for types without members, or if not known. */
  type: string | null
  /** Null for members that are built into the platform. */
  locate(): Location | null
}

/** A type that is declared in the open document, whose text is newer than the index. */
export interface OwnType {
  /** The name by which `membersOf` finds it. */
  name: string
  /** The base class, or the type that an extension class extends. */
  base: string | null
  isRecord: boolean
  members: Member[]
  /** How extension classes name a form, or a part of it, in their attribute. The index finds those of other types. */
  extensionTarget?: string
}

/** Deeper than any real hierarchy of classes. */
const MAX_EXTENDS_HOPS = 8
const MAX_EXTENSIONS = 200
/** Of what the index was asked for one name. Most results are empty or have one row. */
const MAX_KEPT_RESULTS = 10_000
/** The types of elements that X++ can name. Forms, queries and others are named only by intrinsic functions. */
export const XPP_TYPES = ['AxClass', 'AxEnum', 'AxEdt', ...RECORD_TYPES]
/** The type that declares the members of every record. */
export const RECORD_OWNER = 'Common'
const BASE_RECORDS = new Set(['common', 'xrecord'])

interface OwnerRow {
  id: number
  name: string
  type: string
  file_path: string
  declaration: string | null
}

/** Yields the class name, then the names of its base classes as far as they are indexed. */
export function* classAndBases(workspace: WorkspaceIndex | null, className: string | null) {
  const baseOf = workspace?.index.db.prepare<[string], { base_class: string }>(
    "SELECT base_class FROM elements WHERE name = ? AND type = 'AxClass' AND base_class IS NOT NULL",
  )
  const seen = new Set<string>()
  let name = className
  while (name !== null && seen.size < MAX_EXTENDS_HOPS && !seen.has(name.toLowerCase())) {
    yield name
    seen.add(name.toLowerCase())
    name = baseOf?.get(name)?.base_class ?? null
  }
}

/**
 * Yields the members of a type: its own, those of its base types from the nearest on, those that extensions add,
 * and those of every record. With `name`, only members with that name. A member that is overridden occurs again.
 */
export function* membersOf(
  workspace: WorkspaceIndex | null,
  own: readonly OwnType[],
  typeName: string,
  name: string | null = null,
): Generator<Member, void, void> {
  const seen = new Set<string>()
  let isRecord = false
  let type: string | null = typeName
  while (type !== null) {
    const key: string = type.toLowerCase()
    if (seen.has(key)) break
    seen.add(key)
    isRecord ||= BASE_RECORDS.has(key)
    const ownType: OwnType | undefined = own.find((other) => isSameName(other.name, key))
    isRecord ||= ownType?.isRecord ?? false
    if (ownType && name === null) yield* ownType.members.toSorted(byKindAndName)
    else if (ownType) yield* ownType.members.filter((member) => isSameName(member.name, name!))
    const owners: OwnerRow[] = workspace ? ownersNamed(workspace, type, XPP_TYPES) : []
    isRecord ||= owners.some((owner) => RECORD_TYPES.includes(owner.type))
    if (workspace) {
      for (const owner of owners) {
        // The open document has the newer members of its own element, but not those of the element's extensions.
        if (!ownType || !isSameName(owner.name, type)) yield* indexedMembers(workspace, owner, name)
      }
      yield* extensionMembers(workspace, owners, name)
      if (ownType?.extensionTarget) yield* membersOfExtensions(workspace, ownType.extensionTarget, name)
    }
    type = ownType?.base ?? (workspace && baseOf(workspace, owners))
  }
  if (isRecord) yield* recordMembers(name)
}

/** Returns the elements that declare the members of a type: the element and its extensions by other models. */
export function ownersNamed({ index }: WorkspaceIndex, name: string, types: string[]): OwnerRow[] {
  return findOwners(index, `${types.join()} ${name}`)
}

/** The key has the types and the name. Only the name comes from outside, and it can have any symbol. */
const findOwners = keepEachWhileUnchanged(MAX_KEPT_RESULTS, ({ db }, key): OwnerRow[] => {
  const [types = ''] = key.split(' ', 1)
  const name = key.slice(types.length + 1)
  const list = (suffix: string) =>
    types
      .split(',')
      .map((type) => `'${type}${suffix}'`)
      .join()
  return db
    .prepare<string[], OwnerRow>(
      `SELECT * FROM (
         SELECT id, name, type, file_path, declaration FROM elements WHERE name = ? AND type IN (${list('')})
         UNION ALL
         SELECT id, name, type, file_path, NULL FROM elements
         WHERE name > ? AND name < ? AND type IN (${list('Extension')})
       ) ORDER BY type LIKE '%Extension', ${COPIES_LAST}`,
    )
    .all(name, `${name}.`, `${name}/`)
})

function baseOf(workspace: WorkspaceIndex, owners: OwnerRow[]): string | null {
  for (const { type, file_path, declaration: indexed } of owners) {
    const declaration = openElementOf(workspace, file_path)?.declaration ?? indexed
    if (type === 'AxClass' && declaration) {
      const base = /\b(?:class|interface)\s+\w+\s+extends\s+(\w+)/i.exec(headerOf(declaration))?.[1]
      if (base) return base
    } else if (type === 'AxTable') {
      const base = baseTableIn(readIndexedFile(workspace, file_path) ?? '')
      if (base) return base
    }
  }
  return null
}

/** Yields the maps whose members a record of the table has: `record.Map::method()`. */
export function* mapsOfTable(workspace: WorkspaceIndex | null, table: string): Generator<Member, void, void> {
  for (const { file_path } of workspace ? ownersNamed(workspace, table, RECORD_TYPES) : []) {
    const text = readIndexedFile(workspace!, file_path) ?? ''
    for (const [, map] of text.matchAll(/<MappingTable>(\w+)</g))
      yield partMember(map!, 'AxMap', table, () => null)
  }
}

/** Returns the element that an `ExtensionOf` attribute in the code names first, such as the form of a control. */
export function extendedElementIn(code: string): string | null {
  return /\bExtensionOf\W+\w+\W+(\w+)/i.exec(code)?.[1] ?? null
}

/** Returns the table that a table inherits from. */
export function baseTableIn(xml: string): string | null {
  return /^[^\S\r\n]*<Extends>(\w+)<\/Extends>/m.exec(xml)?.[1] ?? null
}

function headerOf(declaration: string): string {
  const code = declaration.replace(/\/\/.*|\/\*[\s\S]*?(?:\*\/|$)/g, '')
  return code.slice(0, code.indexOf('{') + 1 || undefined)
}

/** A table can have hundreds of extensions, and preparing a statement takes longer than running it for one of them. */
const preparedStatements = keepWhileUnchanged(({ db }) => {
  const statements = new Map<string, ReturnType<typeof db.prepare<(string | number)[]>>>()
  return (sql: string) => {
    let statement = statements.get(sql)
    if (!statement) statements.set(sql, (statement = db.prepare<(string | number)[]>(sql)))
    return statement
  }
})

/** Yields the members that an indexed element declares, or its unsaved text if it is open. */
export function* indexedMembers(
  workspace: WorkspaceIndex,
  owner: Pick<OwnerRow, 'id' | 'name' | 'file_path' | 'declaration'>,
  name: string | null,
): Generator<Member, void, void> {
  const prepare = preparedStatements(workspace.index)
  const ownerName = owner.name.replace(/\..*/, '')
  const open = openElementOf(workspace, owner.file_path)
  if (open) {
    for (const member of openMembers(workspace, owner.file_path, open, ownerName).toSorted(byKindAndName)) {
      if (name === null || isSameName(member.name, name)) yield member
    }
    yield* indexedFields(workspace, owner, name)
    return
  }
  const select = <T>(columns: string, table: string, order: string) =>
    prepare(
      `SELECT name, name_line, name_column ${columns} FROM ${table} WHERE element_id = ?
       ${name === null ? '' : 'AND name = ?'} ORDER BY ${order}`,
    ).all(owner.id, ...(name === null ? [] : [name])) as (NamedRow & T)[]
  const locate = (row: NamedRow) => () => locateName(workspace, { ...row, file_path: owner.file_path })
  for (const row of select<{ signature: string | null }>(', signature', 'methods', 'name')) {
    // Forms keep their declaration as a method of this name.
    if (row.name !== 'classDeclaration') yield methodMember(row.name, row.signature, ownerName, locate(row))
  }
  for (const row of select<{ type: string }>(', type', 'subelements', 'name')) {
    yield partMember(row.name, row.type, ownerName, locate(row))
  }
  for (const row of select('', 'enum_values', 'ordinal')) {
    yield enumMember(row.name, ownerName, locate(row))
  }
  yield* indexedFields(workspace, owner, name)
}

function openMembers(workspace: WorkspaceIndex, filePath: string, element: Element, owner: string): Member[] {
  const locate =
    ({ name, at }: Pick<ElementPart, 'name' | 'at'>) =>
    () =>
      locationOf(workspace, filePath, { line: at.line - 1, character: at.column - 1 }, name.length)
  return [
    ...element.methods.flatMap((method) =>
      method.name === 'classDeclaration'
        ? []
        : methodMember(method.name, readMethodHeader(method.source).signature, owner, locate(method)),
    ),
    ...element.parts.map((part) => partMember(part.name, part.type, owner, locate(part))),
    ...element.enumValues.map((value) => enumMember(value.name, owner, locate(value))),
  ]
}

/** Yields the fields that an indexed class declares for its methods. */
function* indexedFields(
  workspace: WorkspaceIndex,
  { name: owner, file_path, declaration }: Pick<OwnerRow, 'name' | 'file_path' | 'declaration'>,
  name: string | null,
): Generator<Member, void, void> {
  const current = openElementOf(workspace, file_path)?.declaration ?? declaration
  if (!current || (name !== null && !current.toLowerCase().includes(name.toLowerCase()))) return
  yield* declaredFields(parseXpp(current), owner, name, (node) => {
    const text = readIndexedFile(workspace, file_path)
    const start = text?.indexOf(current) ?? -1
    if (text === null || start === -1) return null
    const position = new LineStarts(text).positionAt(start + node.startOffset)
    return locationOf(workspace, file_path, position, node.text.length)
  })
}

/** Yields the fields that the methods of a class can name without "this": its own and those of its base classes. */
export function* classFieldsOf(
  workspace: WorkspaceIndex | null,
  own: OwnType,
  name: string | null = null,
): Generator<Member, void, void> {
  for (const member of own.members) {
    if (isClassField(member) && (name === null || isSameName(member.name, name))) yield member
  }
  if (!workspace) return
  for (const base of classAndBases(workspace, own.base)) {
    for (const element of findElements(workspace.index, base)) {
      if (element.type === 'AxClass') yield* indexedFields(workspace, element, name)
    }
  }
}

export function methodMember(
  name: string,
  signature: string | null,
  owner: string,
  locate: Member['locate'],
): Member {
  // "public static CustTable find": the modifiers, the type and the name.
  const words = signature?.slice(0, signature.indexOf('(')).trim().split(/\s+/) ?? []
  return {
    name,
    kind: 'method',
    declaration: signature,
    owner,
    isStatic: words.some((word) => word.toLowerCase() === 'static'),
    type: words.at(-2) ?? null,
    locate,
  }
}

/** Returns a function that reports whether code within the types can name a member. */
export function createAccessCheck(
  workspace: WorkspaceIndex | null,
  own: readonly OwnType[],
): (member: Member) => boolean {
  const ownMembers = new Set(own.flatMap(({ members }) => members))
  const bases = own.flatMap(({ base }) => [...classAndBases(workspace, base)])
  return (member) => {
    const isMethod = member.kind === 'method'
    if (ownMembers.has(member) || member.owner === RECORD_OWNER) return true
    if (!isMethod && !isClassField(member)) return true
    const modifiers = isMethod ? (member.declaration?.split('(')[0] ?? '') : ''
    if (member.isPrivate || /\bprivate\b/i.test(modifiers)) return false
    const isPublic = isMethod ? !/\bprotected\b/i.test(modifiers) : member.isPublic
    return isPublic || bases.some((base) => isSameName(base, member.owner))
  }
}

export function partMember(name: string, partType: string, owner: string, locate: Member['locate']): Member {
  const kind = /field/i.test(partType) ? 'field' : 'part'
  return { name, kind, partType, declaration: null, owner, isStatic: false, type: null, locate }
}

export function enumMember(name: string, owner: string, locate: Member['locate']): Member {
  return {
    name,
    kind: 'enumMember',
    declaration: `${owner}::${name}`,
    owner,
    isStatic: true,
    type: null,
    locate,
  }
}

/** Yields the fields that a class declaration declares. */
export function* declaredFields(
  tree: XppTree,
  owner: string,
  name: string | null,
  locate: (node: XppNode) => Location | null,
): Generator<Member, void, void> {
  for (const field of tree.root.descendants('field_declaration')) {
    const type = field.child('type')
    const isStatic = field.child('static') !== null || field.child('const') !== null
    const access = {
      isStatic,
      isPublic: isStatic || field.child('public') !== null || field.child('internal') !== null,
      isPrivate: field.child('private') !== null,
    }
    const typeName = type?.child('type_identifier')?.text ?? null
    for (const node of declaredNames(field)) {
      if (name !== null && !isSameName(node.text, name)) continue
      yield {
        name: node.text,
        kind: 'field',
        declaration: `${type?.text ?? ''} ${node.text}`.trim(),
        owner,
        ...access,
        type: typeName,
        locate: () => locate(node),
      }
    }
  }
}

/** Yields the methods that extension classes add to an element. The index finds these classes by their attribute. */
function* extensionMembers(
  workspace: WorkspaceIndex,
  owners: OwnerRow[],
  name: string | null,
): Generator<Member, void, void> {
  for (const { name: extended, type } of owners) {
    if (type === 'AxEnum' || type === 'AxEdt' || type.endsWith('Extension')) continue
    yield* membersOfExtensions(
      workspace,
      `${type === 'AxClass' ? 'classStr' : 'tableStr'}(${extended})`,
      name,
    )
  }
}

/** Yields the members that extension classes add to what the argument of their attribute names. */
export function* membersOfExtensions(
  workspace: WorkspaceIndex,
  extended: string,
  name: string | null,
): Generator<Member, void, void> {
  for (const element of findExtensionClasses(workspace.index, extended)) {
    for (const member of indexedMembers(workspace, element, name)) {
      if (name === null || !isWrapper(workspace, element.file_path, member)) yield member
    }
  }
}

const findExtensionClasses = keepEachWhileUnchanged(MAX_KEPT_RESULTS, (index, extended) => {
  const words = extended.match(/\w+/g) ?? []
  const attribute = new RegExp(`\\bExtensionOf\\W+${words.join('\\W+')}\\s*\\)`, 'i')
  return candidateFilesForExtensionOf(index, words, MAX_EXTENSIONS).flatMap((file) => {
    const className = file.slice(file.lastIndexOf('/') + 1).replace(/\.xml$/i, '')
    return findElements(index, className).filter(
      (element) => element.file_path === file && attribute.test(element.declaration ?? ''),
    )
  })
})

/**
 * Yields the methods with that name that static extension classes have for the type: static methods whose first
 * parameter is the object.
 */
export function* extensionMethods(
  workspace: WorkspaceIndex,
  type: string,
  name: string,
): Generator<Member, void, void> {
  const methods = findStaticExtensions(workspace.index, name)
  if (methods.length === 0) return
  const types = [...classAndBases(workspace, type)]
  for (const method of methods) {
    if (types.some((base) => isSameName(base, method.extended)))
      yield methodMember(method.name, method.signature, method.owner, () => locateName(workspace, method))
  }
}

/** From this many elements with a method on, it is faster to know all extension classes first. */
const MANY_ELEMENTS = 500

const findStaticExtensions = keepEachWhileUnchanged(MAX_KEPT_RESULTS, (index, name) => {
  const { db } = index
  const all = db
    .prepare<[string], number>('SELECT DISTINCT element_id FROM methods WHERE name = ?')
    .pluck()
    .all(name)
  const select = db.prepare<[number, string], NamedRow & { owner: string; signature: string | null }>(
    `SELECT m.name, m.name_line, m.name_column, signature, e.name AS owner, file_path
     FROM elements e CROSS JOIN methods m ON m.element_id = e.id
     WHERE e.id = ? AND e.name LIKE '%_Extension' AND m.name = ? AND modifiers LIKE '%static%'`,
  )
  const ids = all.length < MANY_ELEMENTS ? all : all.filter((id) => extensionClassIds(index).has(id))
  return ids
    .flatMap((id) => select.all(id, name))
    .flatMap((method) => {
      const [object] = parseParameters(method.signature ?? '')
      return object ? { ...method, extended: object.type } : []
    })
})

/** An element has the id of its file, and far less is read to find the files. */
const extensionClassIds = keepWhileUnchanged(
  ({ db }) =>
    new Set(
      db
        .prepare<[], number>(
          `SELECT f.id FROM folders d CROSS JOIN files f ON folder_id = d.id
           WHERE path LIKE '%/AxClass' AND name LIKE '%_Extension.xml'`,
        )
        .pluck()
        .all(),
    ),
)

/** Whether an extension's method wraps one that is declared elsewhere. */
function isWrapper(workspace: WorkspaceIndex, file: string, { name, kind }: Member): boolean {
  const text = readIndexedFile(workspace, file) ?? ''
  return kind === 'method' && new RegExp(`\\bnext\\s+${name}\\s*\\(`, 'i').test(text)
}

function* recordMembers(name: string | null): Generator<Member, void, void> {
  for (const [kind, names] of [
    ['method', RECORD_METHODS],
    ['field', Object.keys(RECORD_FIELDS)],
  ] as const) {
    for (const member of names) {
      if (name !== null && !isSameName(member, name)) continue
      yield {
        name: member,
        kind,
        declaration: kind === 'field' ? `${RECORD_FIELDS[member]} ${member}` : null,
        owner: RECORD_OWNER,
        isStatic: false,
        type: null,
        locate: () => null,
      }
    }
  }
}

export function isIndex({ partType }: Pick<Member, 'partType'>): boolean {
  return partType === 'AxTableIndex'
}

/** Whether the member is a field of a class, and not one of a table. */
export function isClassField({ kind, partType }: Member): boolean {
  return kind === 'field' && !partType
}

/** Orders the members of the open document like those of the index: methods by name, then the others. */
function byKindAndName(a: Member, b: Member): number {
  if (a.kind !== 'method' || b.kind !== 'method')
    return Number(b.kind === 'method') - Number(a.kind === 'method')
  return a.name.toLowerCase() < b.name.toLowerCase() ? -1 : 1
}

export function isSameName(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
