import {
  COPIES_LAST,
  type DerivedClass,
  derivedClasses,
  filesImplementing,
  findElements,
  parseExtendsTarget,
} from '@tarn-forge/metadata-index'
import { tableAndDerived, tablesWithMap } from '@tarn-forge/metadata-index/data-bindings'
import { keepWhileUnchanged } from '@tarn-forge/metadata-index/keep-while-unchanged'
import { parseParameters } from '@tarn-forge/metadata-index/xpp-header'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import { parseXpp, type XppNode } from '@tarn-forge/xpp-parser'
import { type FormPart, isSameFormPart } from './form-part'
import { baseTableIn, isSameName, mapsOfTable, methodMember, ownersNamed } from './members'
import { type ExtendedElement, extendedBy } from './own-type'
import { uniqueByName } from './words'
import { openElementOf, readIndexedFile, type WorkspaceIndex } from './workspace'

/**
 * Whether code that names a type can mean a member of another one. "possible" stands for types whose variables hold
 * objects of many others, such as interfaces and `Object`.
 */
export type Relation = 'certain' | 'possible' | 'none'

/** The type that declares a method or field, as seen by the code that uses the member. */
export interface DeclaringType {
  /** The relation of a value of the type to the member. Overridden and overriding members count as the same. */
  relationTo(type: string): Relation
  /** The relation of `Type::method`, which calls the nearest method from that type on. */
  relationToStatic(type: string): Relation
  /** The types by which code can name the member: the declaring one, the extended one, and derived tables. */
  names: string[]
  /** The types that it extends, and its maps. */
  bases: string[]
  /** The relative paths of the files with the member's declaration. */
  files: string[]
  /** The name of the method as its declarations write it. */
  methodNames: string[]
  /** The declaring type and what it extends, in lower case. */
  own: ReadonlySet<string>
  /** Whether the member is declared by this type or part of a form, or by a class that extends that part. */
  declares(owner: string, formPart: FormPart): boolean
  /** Whether functions without a qualifier can be the member. */
  isGlobal: boolean
  /** Also for a method of a class that extends a form. No variable has the type of a form. */
  formPart: FormPart
  isMap: boolean
  isStatic: boolean
  /** Whether the static method of an extension class is called on an object, which becomes its first argument. */
  isOnObject: boolean
  /** Returns the type that another type's method returns; null if that isn't indexed. */
  returnTypeOf(type: string, method: string): string | null
  /** Whether the index doesn't have the member, so that nothing is known of it. */
  isUnknown: boolean
  /**
   * Returns the types that inherit the member or implement its interface. For a constructor, only those below the
   * nearest ones that declare their own.
   */
  heirs(): DerivedClass[]
}

const MAX_IMPLEMENTERS = 1000
const ANY_RECORD = ['common', 'xrecord']
const ANY_FORM = ['formrun', 'xformrun', 'formdatasource', 'formobjectset', 'formcontrol']

/** Deeper than any real hierarchy. */
const MAX_ANCESTORS = 100

/**
 * `declaring` has the type that declares the member; for one that an extension class adds, also that class. `method` is
 * null for a field. `declaredInForm` is the part if a form declares it.
 */
export function createDeclaringType(
  workspace: WorkspaceIndex,
  declaring: readonly string[],
  method: string | null,
  declaredInForm?: FormPart,
): DeclaringType {
  const { headerOf, withAncestors } = createHierarchy(workspace)
  const headers = declaring.flatMap((type) => headerOf(type) ?? [])
  const extendedForm = headers.find(({ extended }) => extended?.formPart !== undefined)?.extended
  const formPart = declaredInForm === undefined ? extendedForm?.formPart : declaredInForm
  const isOfForm = formPart !== undefined
  /** A form's method can be declared in an extension class, too. */
  const isWanted = ({ type }: { type: string }) =>
    type === 'AxForm' ? isOfForm : !isOfForm || (type === 'AxClass' && declaredInForm === undefined)
  const declarationsIn = (type: string) =>
    method === null ? [] : methodsOf(workspace, type, method).filter(isWanted)
  const methods = declaring.flatMap(declarationsIn)
  const extendedByMethods = headers.some(({ extended }) => extended)
    ? []
    : methods.flatMap((method) => extendedByMethod(method) ?? [])
  const extended = [...headers.flatMap((header) => extendedType(header) ?? []), ...extendedByMethods]
  const ownTypes = uniqueByName([...declaring, ...extended], (name) => name)
  const kinds = new Set(
    methods.length > 0 && extended.length === 0
      ? methods.map(({ type }) => type)
      : ownTypes
          .flatMap((name) => findElements(workspace.index, name).filter(isWanted))
          .map(({ type }) => type),
  )
  const isRecord = RECORD_TYPES.some((type) => kinds.has(type))
  const isStatic = methods.some(({ modifiers }) => /\bstatic\b/i.test(modifiers))
  const own = keysOf(isOfForm ? [...declaring, extendedForm?.element ?? []].flat() : ownTypes)
  const derivedTables = isRecord ? ownTypes.flatMap((name) => tableAndDerived(workspace.index, name)) : []
  const names = uniqueByName([...ownTypes, ...derivedTables], (name) => name)
  const bases = ownTypes.flatMap((name) => [
    ...withAncestors(name),
    ...(isRecord ? basesAndMaps(workspace, name) : []),
  ])
  const family = keysOf([...names, ...bases])
  const derived = keysOf(derivedTables)
  const ofAnyType = new Set([...(isRecord ? ANY_RECORD : ['object']), ...(isOfForm ? ANY_FORM : [])])
  /** Whether the type extends one that isn't indexed, whose own base types are not known. */
  const hasUnknownBase = [...family].some((name) => !ANY_RECORD.includes(name) && headerOf(name) === null)
  const relations = new Map<string, Relation>()
  const returnTypes = new Map<string, string | null>()

  function findReturnType(type: string, method: string): string | null {
    for (const name of withAncestors(type)) {
      // Code can't name the type of a form, but a form can have the name of a table.
      const found = methodsOf(workspace, name, method).find(({ type }) => type !== 'AxForm')
      if (found) return methodMember(method, found.signature, name, () => null).type
    }
    return null
  }

  function findRelation(type: string): Relation {
    const ancestors = [...keysOf(withAncestors(type))]
    if (isOfForm) {
      // Only in an extension class of the form, "this" is the form.
      const extended = headerOf(type)?.extended
      if (extended?.formPart !== undefined && own.has(extended.element.toLowerCase()))
        return isSameFormPart(extended.formPart, formPart) ? 'certain' : 'none'
      return ancestors.some((name) => ofAnyType.has(name)) ? 'possible' : 'none'
    }
    const key = type.toLowerCase()
    if (ofAnyType.has(key)) return 'possible'
    if (family.has(key) || ancestors.some((name) => own.has(name))) return 'certain'
    const header = headerOf(type)
    // In an extension class, "this" is the extended type, which can be a derived table.
    const extended = header && extendedType(header)
    if (extended) return relationTo(extended)
    return header ? (header.isInterface ? 'possible' : 'none') : hasUnknownBase ? 'possible' : 'none'
  }

  function relationTo(type: string): Relation {
    const known = relations.get(type.toLowerCase())
    if (known) return known
    const relation = findRelation(type)
    relations.set(type.toLowerCase(), relation)
    return relation
  }

  return {
    relationTo,
    relationToStatic(type) {
      const isDerived = derived.has(type.toLowerCase())
      for (const name of isDerived ? withBaseTables(workspace, type) : withAncestors(type)) {
        if (own.has(name.toLowerCase())) return 'certain'
        if (declarationsIn(name).length > 0) return 'none'
      }
      return 'none'
    },
    names,
    bases: bases.filter((name) => !ofAnyType.has(name.toLowerCase())),
    files: methods.map(({ file_path }) => file_path),
    methodNames: methods.map(({ name }) => name),
    own,
    declares(owner, ownerPart) {
      const extended = isOfForm && ownerPart === undefined ? headerOf(owner)?.extended : null
      const { element, formPart: part } = extended ?? { element: owner, formPart: ownerPart }
      return own.has(element.toLowerCase()) && isSameFormPart(part, formPart)
    },
    isGlobal: own.has('global'),
    formPart,
    isMap: kinds.has('AxMap'),
    isStatic,
    isOnObject: extendedByMethods.length > 0,
    returnTypeOf(type, method) {
      const key = `${type}.${method}`.toLowerCase()
      let found = returnTypes.get(key)
      if (found === undefined) {
        found = findReturnType(type, method)
        returnTypes.set(key, found)
      }
      return found
    },
    isUnknown: methods.length === 0,
    heirs() {
      if (method === null) return []
      const tables = derivedTables
        .filter((name) => !own.has(name.toLowerCase()))
        .flatMap(declarationsIn)
        .map(({ element, file_path }) => ({ name: element, file_path, declares: 1 }))
      const implementing = headers.some(({ isInterface }) => isInterface) ? implementers() : []
      const types = [...ownTypes, ...implementing.map(({ name }) => name)]
      const nearest = isSameName(method, 'new')
      return [...tables, ...implementing, ...derivedClasses(workspace.index, types, method, { nearest })]
    },
  }

  /** Returns the classes that name the interface in their header. */
  function implementers(): DerivedClass[] {
    return ownTypes.flatMap((name) =>
      filesImplementing(workspace.index, name, MAX_IMPLEMENTERS).flatMap((file_path) => {
        const [, implementer = ''] = /(\w+)\.xml$/i.exec(file_path) ?? []
        if (!headerOf(implementer)?.bases.some((base) => isSameName(base, name))) return []
        return { name: implementer, file_path, declares: declarationsIn(implementer).length }
      }),
    )
  }
}

interface TypeHeader {
  isInterface: boolean
  /** The base class and the interfaces. */
  bases: string[]
  /** What an extension class extends. */
  extended: ExtendedElement | null
}

/** Returns the type that an extension class extends; null for one that extends a form. */
function extendedType({ extended }: TypeHeader): string | null {
  return extended?.formPart === undefined ? (extended?.element ?? null) : null
}

type Headers = Map<string, TypeHeader | null>

/** The headers of types by their names in lower case. */
const indexedHeaders = keepWhileUnchanged(({ db }) => ({
  headers: new Map() as Headers,
  select: db.prepare<[string], TypeRow>(
    `SELECT type, file_path, declaration FROM elements WHERE name = ? ORDER BY ${COPIES_LAST}`,
  ),
}))

/** Reads the headers of types, each only once. */
export function createHierarchy(workspace: WorkspaceIndex) {
  const { headers: indexed, select } = indexedHeaders(workspace.index)
  /** The headers of open documents, which can be newer than the index. */
  const open: Headers = new Map()
  const openNames = new Set(
    Array.from(workspace.openDocuments.keys(), (uri) => /(\w+)\.xml$/i.exec(uri)?.[1]?.toLowerCase()),
  )

  /** Returns null for a type that isn't indexed, such as one of the platform's kernel. */
  function headerOf(type: string): TypeHeader | null {
    const key = type.toLowerCase()
    const headers = openNames.has(key) ? open : indexed
    let header = headers.get(key)
    if (header === undefined) {
      header = readHeader(workspace, select.all(type))
      headers.set(key, header)
    }
    return header
  }

  /** Yields the type and everything that it extends or implements, from the nearest on. */
  function* withAncestors(type: string): Generator<string, void, void> {
    const found = new Map([[type.toLowerCase(), type]])
    for (const name of found.values()) {
      yield name
      if (found.size > MAX_ANCESTORS) return
      const header = headerOf(name)
      for (const base of header ? [extendedType(header) ?? [], header.bases].flat() : []) {
        if (!found.has(base.toLowerCase())) found.set(base.toLowerCase(), base)
      }
    }
  }

  return { headerOf, withAncestors }
}

interface TypeRow {
  type: string
  file_path: string
  declaration: string | null
}

function readHeader(workspace: WorkspaceIndex, elements: TypeRow[]): TypeHeader | null {
  if (elements.length === 0) return null
  const header: TypeHeader = { isInterface: false, bases: [], extended: null }
  const ownClass = elements.find(({ type }) => type === 'AxClass')
  const declaration =
    ownClass && (openElementOf(workspace, ownClass.file_path)?.declaration ?? ownClass.declaration)
  if (!declaration) return header
  if (!/\b(?:implements|interface|ExtensionOf)\b/i.test(declaration)) {
    const base = parseExtendsTarget(declaration)
    if (base) header.bases.push(base)
    return header
  }
  const [node] = parseXpp(declaration).root.descendants('class_declaration', 'interface_declaration')
  return node ? headerIn(node) : header
}

/** Returns the header of a class or interface that is declared in code. */
export function headerIn(node: XppNode): TypeHeader {
  const bases: string[] = []
  for (let at = node.field('name')?.nextToken; at && at.text !== '{'; at = at.nextToken) {
    if (/^\w/.test(at.text) && !at.is('extends') && !at.is('implements')) bases.push(at.text)
  }
  return { isInterface: node.is('interface_declaration'), bases, extended: extendedBy(node) }
}

interface MethodRow {
  name: string
  type: string
  element: string
  file_path: string
  signature: string | null
  modifiers: string
}

function methodsOf({ index }: WorkspaceIndex, element: string, name: string): MethodRow[] {
  return index.db
    .prepare<[string, string], MethodRow>(
      `SELECT m.name, e.type, e.name AS element, file_path, signature, modifiers
       FROM elements e CROSS JOIN methods m ON m.element_id = e.id WHERE e.name = ? AND m.name = ?`,
    )
    .all(element, name)
}

/** Returns the type to which a method of a static extension class belongs: that of its first parameter. */
function extendedByMethod({ element, signature, modifiers }: MethodRow): string | null {
  if (!/_Extension$/i.test(element) || !/\bstatic\b/i.test(modifiers)) return null
  return parseParameters(signature ?? '')[0]?.type ?? null
}

/** Yields the tables that a table inherits from, and the maps that it has or, for a map, the tables that have it. */
function* basesAndMaps(workspace: WorkspaceIndex, table: string): Generator<string, void, void> {
  for (const { name } of mapsOfTable(workspace, table)) yield name
  yield* tablesWithMap(workspace.index, table)
  for (const name of withBaseTables(workspace, table)) if (!isSameName(name, table)) yield name
}

/** Yields the table and those that it inherits from, from the nearest on. */
function* withBaseTables(workspace: WorkspaceIndex, table: string): Generator<string, void, void> {
  const seen = new Set<string>()
  for (let name: string | null = table; name && !seen.has(name.toLowerCase()); ) {
    seen.add(name.toLowerCase())
    yield name
    const [owner] = ownersNamed(workspace, name, ['AxTable'])
    name = owner ? baseTableIn(readIndexedFile(workspace, owner.file_path) ?? '') : null
  }
}

const keysOf = (names: Iterable<string>) => new Set(Array.from(names, (name) => name.toLowerCase()))
