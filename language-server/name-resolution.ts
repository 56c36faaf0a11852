import { join } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import { tableOfDataSource } from '@tarn-forge/metadata-index/data-bindings'
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import type { XppNode } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { type CodePosition, enclosingMethod, findDeclaration, locationInDocument } from './code-position'
import { type IntrinsicArgument, intrinsicArgumentAfter } from './intrinsic-functions'
import { macroSources } from './macros'
import type { TableField } from './markup-names'
import {
  classFieldsOf,
  extensionMethods,
  indexedMembers,
  isClassField,
  isSameName,
  type Member,
  membersOf,
  type OwnType,
  ownersNamed,
  RECORD_OWNER,
  RECORD_TYPES,
  XPP_TYPES,
} from './members'
import { ownTypesAt, partTypeName } from './own-type'
import { wordAt, wordStart } from './words'
import { locateName, readIndexedFile, type WorkspaceIndex } from './workspace'

/** What a name in X++ code refers to. */
export interface NameDeclaration {
  /** The declaration in brief, such as `CustTable custTable` or a signature. Null if not known. */
  declaration: string | null
  /** The type or model that declares it. Null for local variables. */
  owner: string | null
  /** The type of the value, for the members after a dot. Null for types without members, or if not known. */
  type: string | null
  /** What kind of member or variable it is. Absent for elements and macros. */
  kind?: Member['kind'] | 'local'
  /** The type of the XML element that declares a field or a part. */
  partType?: string
  /** Whether code outside the class, its subclasses and its extensions can name a field. */
  isPublic?: boolean
  /** Where a local variable is declared in the tree. */
  localOffset?: number
  /** Null if it is built into the platform. */
  locate(): Location | null
}

export interface NameResolver {
  /** Returns the declarations of the name in a token. There is more than one only for elements of equal names. */
  declarationsOf(token: XppNode): NameDeclaration[]
  /**
   * Returns the declarations of the name at an offset in the tree's text; null if there is no name in the code. The
   * text of a macro has no tokens, but most of its names are variables: the list of fields that a class packs, for
   * example.
   */
  declarationsAt(offset: number): NameDeclaration[] | null
  /** Returns the type of the value that ends with the token. */
  typeOf(end: XppNode | null): string | null
  /** Returns the map whose method a record calls after the "::". */
  mapBefore(separator: XppNode): string | null
  /** Yields the members of a type, with those of the open document up to date. */
  membersOf(type: string, name?: string): Iterable<Member>
  /** Yields the members that an argument of an intrinsic function can name. */
  membersFor(argument: IntrinsicArgument, name?: string): Iterable<Member>
  /** Returns the table whose fields a query can name, without a variable, at or after the token. */
  queriedTable(token: XppNode): string | null
  /** Yields the fields that the method at the position can name without "this". */
  classFields(name?: string): Iterable<Member>
  /** The class, table or form in which the position is. */
  ownType: OwnType | null
  /** The names of the variables that a form declares for its data sources and controls. */
  formVariables: string[]
}

/** Variables that every method can use without declaring them. */
const GLOBAL_VARIABLES: Partial<Record<string, string>> = {
  appl: 'Application',
  classfactory: 'ClassFactory',
  infolog: 'Info',
}

/** Methods of every record that return one of the same table. */
const RETURNS_SAME_TABLE = /^(data|orig)$/i

/** Variables whose types are declared by each other, or by themselves, end here. */
const MAX_TYPE_STEPS = 40

/** Returns the token of the word that the position touches; null outside code. */
export function nameTokenAt({ tree, offset }: Pick<CodePosition, 'tree' | 'offset'>): XppNode | null {
  const node = tree.nodeAtOffset(wordStart(tree.text, offset))
  return /^[#\w]/.test(node.text) && tree.isToken(node.index) ? node : null
}

/** Returns the declarations of the name that the position touches; null if there is no name in the code. */
export function declarationsAt(
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): NameDeclaration[] | null {
  return createNameResolver(code, workspace).declarationsAt(code.offset)
}

/** Returns the field of a table or view that the position names; null for any other name. */
export function fieldAt(code: CodePosition, workspace: WorkspaceIndex | null): TableField | null {
  const [found] = declarationsAt(code, workspace) ?? []
  const name = wordAt(code.tree.text, code.offset)
  return name && found?.owner && found.partType?.endsWith('Field') ? { table: found.owner, name } : null
}

export interface EnumValue {
  enumName: string
  value: string
}

/** Returns the value of an enum that the position names; null for any other name. */
export function enumValueAt(code: CodePosition, workspace: WorkspaceIndex | null): EnumValue | null {
  const [found] = declarationsAt(code, workspace) ?? []
  const value = wordAt(code.tree.text, code.offset)
  return value && found?.kind === 'enumMember' && found.owner ? { enumName: found.owner, value } : null
}

/** Whether the name at the position is that of a class, a table or another element. */
export function namesElement(code: CodePosition, workspace: WorkspaceIndex | null): boolean {
  const token = nameTokenAt(code)
  if (!token || isMethodName(token)) return false
  const [found] = declarationsAt(code, workspace) ?? []
  // The type of an element is the element itself.
  return found?.kind === undefined && (isDeclaredName(token) || isSameName(found?.type ?? '', token.text))
}

/**
 * Returns the type that callers of the method at the position name, and the element with its code. Returns null if it
 * isn't a method.
 */
export function ownerAt(
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): { owner: string | null; declaredIn: string } | null {
  const resolver = createNameResolver(code, workspace)
  const [found] = resolver.declarationsAt(code.offset) ?? []
  const isMethod = found?.kind === 'method' || isMethodName(nameTokenAt(code))
  if (!isMethod || !found?.owner) return null
  const { ownType } = resolver
  // An extension class adds its methods to another type.
  const isInExtension = ownType && isSameName(ownType.name, found.owner) && /_Extension$/i.test(found.owner)
  return { owner: isInExtension ? ownType.base : found.owner, declaredIn: found.owner }
}

export function createNameResolver(code: CodePosition, workspace: WorkspaceIndex | null): NameResolver {
  const { tree } = code
  const { current, form, parts, xml, partType } = ownTypesAt(code, workspace)
  const ownTypes = [...new Set([current, form])].filter((own) => own !== null)
  let steps = 0

  function members(type: string, name?: string): Iterable<Member> {
    const part = partType(type) ?? partType((type === current?.name && current.base) || '')
    return membersOf(workspace, part ? [...ownTypes, part] : ownTypes, type, name)
  }

  /** The methods of all parts of a form can use the fields of the form. */
  const classFields = (name?: string) => ownTypes.flatMap((own) => [...classFieldsOf(workspace, own, name)])

  function* membersFor(
    { category, arguments: [owner, part] }: IntrinsicArgument,
    name?: string,
  ): Generator<Member, void, void> {
    if (owner === undefined) return
    const { ownerType, accepts } = category
    if (!ownerType) {
      const type = part === undefined ? owner : tableInForm(owner, part)
      for (const member of type ? members(type, name) : []) if (accepts(member)) yield member
    } else if (workspace) {
      for (const element of ownersNamed(workspace, owner, [ownerType])) {
        for (const member of indexedMembers(workspace, element, name ?? null)) {
          if (accepts(member)) yield member
        }
      }
    }
  }

  function tableInForm(formName: string, dataSource: string): string | null {
    if (!workspace) return null
    const readFile = (path: string) => readIndexedFile(workspace, path)
    const [found] = ownersNamed(workspace, formName, ['AxForm'])
    const text = found && readFile(found.file_path)
    return text ? tableOfDataSource(workspace.index, text, readFile, dataSource) : null
  }

  function member(owner: string | null, name: string, isStatic: boolean): NameDeclaration[] {
    if (owner === null) return []
    let other: Member | undefined
    for (const found of members(owner, name)) {
      if (found.kind === 'part') continue
      if (found.isStatic === isStatic) {
        return [
          found.owner === RECORD_OWNER && RETURNS_SAME_TABLE.test(name) ? { ...found, type: owner } : found,
        ]
      }
      other ??= found
    }
    if (other) return [other]
    const [extension] = isStatic || !workspace ? [] : extensionMethods(workspace, owner, name)
    return extension ? [extension] : []
  }

  function elements(name: string, isWanted: (type: string) => boolean): NameDeclaration[] {
    if (!workspace) return []
    const named = findElements(workspace.index, name).filter(({ type }) => isWanted(type))
    return named.map((element) => ({
      declaration: `${element.type.replace(/^Ax/, '')} ${element.name}`,
      owner: element.model,
      type: element.name,
      locate: () => locateName(workspace, element),
    }))
  }

  const typesNamed = (name: string) => elements(name, (type) => XPP_TYPES.includes(type))

  function declarationsAt(offset: number): NameDeclaration[] | null {
    steps = 0
    const token = nameTokenAt({ tree, offset })
    if (token) return declarationsOf(token)
    const word = wordAt(tree.text, offset)
    if (!word || !tree.nodeAtOffset(wordStart(tree.text, offset)).is('macro_directive')) return null
    return variable(word, offset)
  }

  function declarationsOf(token: XppNode): NameDeclaration[] {
    const name = token.text.replace(/^@/, '')
    const previous = token.previousToken
    const next = token.nextToken
    const before = previous?.text.toLowerCase()
    if (token.is('macro_name')) return macro(name)
    // A record calls the method of a map: record.Map::method().
    if (before === '.' && next?.text === '::') return elements(name, (type) => type === 'AxMap')
    if (before === '.') return member(typeOf(previous!.previousToken), name, false)
    if (before === '::') {
      const map = mapBefore(previous!)
      return member(map ?? qualifierBefore(previous!), name, map === null)
    }
    if (isDeclaredName(token)) return [declaredHere(token)]
    if (next?.text === '::' || isTypeName(token, before)) return typesNamed(name)
    if (token.parent?.is('attribute') && token.parent.startOffset === token.startOffset) {
      const types = typesNamed(name)
      return types.length > 0 ? types : typesNamed(`${name}Attribute`)
    }
    const argument = intrinsicArgumentAfter(previous)
    if (argument) {
      if (argument.arguments.length === 0) return elements(name, argument.category.isElement)
      const [found] = membersFor(argument, name)
      return found ? [found] : []
    }
    const isTarget = token.parent?.is('field_item') && before === 'insert_recordset'
    if (next?.text === '(' && !isTarget) return called(token, name, before)
    const table = queriedTable(token)
    if (table !== null) {
      const isIndex = token.parent!.is('index_clause')
      for (const found of members(table, name)) {
        if (isIndex ? found.partType === 'AxTableIndex' : found.kind === 'field') return [found]
      }
    }
    const declared = variable(name, token.startOffset)
    // A query can name a table itself instead of a variable.
    return declared.length > 0 ? declared : elements(name, (type) => RECORD_TYPES.includes(type))
  }

  /** Returns the declaration of the class or method whose name is the token. */
  function declaredHere(token: XppNode): NameDeclaration {
    const isMethod = token.parent!.is('method_declaration')
    return {
      declaration: isMethod
        ? readMethodHeader(token.parent!.text).signature
        : `${token.parent!.children.find((child) => child.is('class') || child.is('interface'))?.text} ${token.text}`,
      owner: isMethod ? (ownMethod(token.text)[0]?.owner ?? null) : null,
      type: null,
      locate: () => locationInDocument(code, code, token),
    }
  }

  function ownMethod(name: string): NameDeclaration[] {
    const found = current?.members.find((own) => own.kind === 'method' && isSameName(own.name, name))
    return found ? [found] : []
  }

  function called(token: XppNode, name: string, before?: string): NameDeclaration[] {
    if (before === 'next') {
      const wrapped = current?.base && [...members(current.base, name)].find(({ kind }) => kind === 'method')
      return wrapped ? [wrapped] : []
    }
    const method = enclosingMethod(tree, token.startOffset)
    if (token.is('super')) return member(current?.base ?? null, method?.field('name')?.text ?? '', false)
    for (const node of method?.descendants('local_function') ?? []) {
      const declared = node.field('name')
      if (!declared || !isSameName(declared.text, name)) continue
      return [
        {
          declaration: `${node.child('type')?.text ?? ''} ${name}${node.child('parameter_list')?.text ?? ''}`,
          owner: null,
          type: node.child('type')?.child('type_identifier')?.text ?? null,
          locate: () => locationInDocument(code, code, declared),
        },
      ]
    }
    const found = member('Global', name, true)
    return found.length > 0 ? found : ownMethod(name)
  }

  /** Returns the local variable, parameter, field of the class or of its base classes, or part of the form. */
  function variable(name: string, offset: number): NameDeclaration[] {
    const local = findDeclaration(tree, name, offset)
    const ownField =
      local?.parent?.is('field_declaration') &&
      current?.members.find((own) => isClassField(own) && own.name === local.text)
    if (ownField) return [ownField]
    if (local) {
      const declaration = local.parent!.is('init_declarator') ? local.parent!.parent! : local.parent!
      const type = declaration.child('type')
      return [
        {
          declaration: `${type?.text ?? ''} ${local.text}`.trim(),
          owner: null,
          kind: 'local',
          localOffset: local.startOffset,
          type: type?.text.toLowerCase() === 'var' ? typeOfInitializer(local.parent!) : typeNameOf(type),
          locate: () => locationInDocument(code, code, local),
        },
      ]
    }
    const [field] = classFields(name)
    if (field) return [field]
    return form ? formPart(name) : []
  }

  /** A form declares a variable for each data source, its table and each control. */
  function formPart(name: string): NameDeclaration[] {
    const part =
      parts.find((other) => isSameName(other.name, name)) ??
      parts.find((other) => /datasource/i.test(other.type) && isSameName(`${other.name}_ds`, name))
    if (!part) return []
    const found = form!.members.find((own) => own.partType === part.type && own.name === part.name)
    const isRecord = /datasource/i.test(part.type) && isSameName(part.name, name)
    const table = isRecord ? tableOfOwnDataSource(part.name) : null
    const isDataSource = /datasource/i.test(part.type)
    const type = table ?? (isDataSource ? 'FormDataSource' : part.type.replace(/^Ax/, ''))
    return [
      {
        declaration: `${type} ${name}`,
        owner: found?.owner ?? null,
        kind: 'part',
        partType: part.type,
        type: isRecord ? table : partTypeName(isDataSource ? 'DataSource' : 'Control', part.name),
        locate: () => found?.locate() ?? null,
      },
    ]
  }

  function tableOfOwnDataSource(name: string): string | null {
    const pattern = new RegExp(
      `<Name>${name}</Name>\\s*(?:<(?!Name>)(\\w+)>[^<]*</\\1>\\s*)*?<Table>(\\w+)</Table>`,
    )
    return pattern.exec(xml)?.[2] ?? null
  }

  function typeOfInitializer(declarator: XppNode): string | null {
    let last: XppNode | null = null
    for (const node of declarator.descendants()) if (tree.isToken(node.index)) last = node
    return last && last.startOffset > declarator.child('identifier')!.startOffset ? typeOf(last) : null
  }

  function macro(name: string): NameDeclaration[] {
    const pattern = new RegExp(
      `#(?:define|globaldefine|(?:local|global)?macro)\\.(${name.slice(1)})\\b.*`,
      'i',
    )
    const { uri, text } = code.document
    const own = macroIn(uri, text, pattern)
    if (own || !workspace) return own ? [own] : []
    const library = elements(name.slice(1), (type) => type === 'AxMacroDictionary')
    if (library.length > 0) return library
    for (const source of macroSources(workspace, (code.header ?? code).tree, text)) {
      if (!pattern.test(source.declaration)) continue
      const file = fsPathToCanonicalUri(join(workspace.root, source.file_path))
      const found = macroIn(file, readIndexedFile(workspace, source.file_path) ?? '', pattern)
      if (found) return [found]
    }
    return []
  }

  /** Returns the type before "::", unless it is the last part of a .NET name. */
  function qualifierBefore(separator: XppNode): string | null {
    const type = separator.previousToken
    return type && type.previousToken?.text !== '.' ? type.text : null
  }

  function mapBefore(separator: XppNode): string | null {
    const type = separator.previousToken
    return type?.previousToken?.text === '.' ? (declarationsOf(type)[0]?.type ?? null) : null
  }

  function typeOf(end: XppNode | null): string | null {
    if (!end || ++steps > MAX_TYPE_STEPS) return null
    const before = end.previousToken
    if (end.text === ']') return typeOf(openingOf(end)?.previousToken ?? null)
    if (end.text === ')') {
      const opening = openingOf(end)
      const called = opening?.previousToken
      if (!opening || !called) return null
      if (!/^\w/.test(called.text) || called.is('if') || called.is('while') || called.is('return')) {
        const first = opening.nextToken
        return first?.is('select') ? typeOf(recordOf(first.parent!)) : typeOf(before)
      }
      if (called.previousToken?.is('new')) return called.text
      return declarationsOf(called)[0]?.type ?? null
    }
    const text = end.text.toLowerCase()
    if (text === 'this') return current?.name ?? null
    if (text === 'super') return current?.base ?? null
    if (text === 'element' && form) return form.name
    if (before?.is('as')) return end.text
    if (!/^\w/.test(text)) return null
    const [declared] = declarationsOf(end)
    return declared ? declared.type : (GLOBAL_VARIABLES[text] ?? null)
  }

  return {
    declarationsOf,
    declarationsAt,
    typeOf,
    mapBefore,
    membersOf: members,
    membersFor,
    queriedTable,
    classFields,
    ownType: current,
    formVariables: form
      ? parts.flatMap(({ name, type }) => {
          if (/datasource/i.test(type)) return [name, `${name}_ds`]
          return type.endsWith('Control') ? [name] : []
        })
      : [],
  }

  function queriedTable(token: XppNode): string | null {
    const target = token.closest('insert_recordset_statement')?.child('field_item')
    if (target && target.startOffset <= token.startOffset && token.endOffset <= target.endOffset) {
      return target.startOffset === token.startOffset ? null : typeOf(target.child('identifier'))
    }
    const isBeforeItem = token.is('setting') || token.text === ','
    if (isBeforeItem && token.parent?.is('update_recordset_statement')) return typeOf(recordOf(token.parent))
    for (const type of ['field_list', 'order_clause', 'group_clause', 'set_item', 'index_clause'] as const) {
      const clause = token.closest(type)
      if (!clause?.parent) continue
      if (type === 'set_item' && clause.startOffset !== token.startOffset) continue
      return typeOf(recordOf(clause.parent, clause))
    }
    return null
  }
}

function macroIn(uri: string, text: string, pattern: RegExp): NameDeclaration | null {
  const found = pattern.exec(text)
  if (!found) return null
  const start = found.index + found[0].indexOf('.') + 1
  const lines = new LineStarts(text)
  const range = { start: lines.positionAt(start), end: lines.positionAt(start + found[1]!.length) }
  return { declaration: found[0].trim(), owner: null, type: null, locate: () => ({ uri, range }) }
}

/** Returns the table variable of a query: the name after "from", or else the first name. */
function recordOf(query: XppNode, after?: XppNode): XppNode | null {
  const children = query.children.filter((child) => !after?.is('field_list') || child.index > after.index)
  const from = children.findIndex((child) => child.is('from'))
  return children.find((child, at) => at > from && child.is('identifier')) ?? null
}

/** Whether the token is the name of a method in its declaration. */
export function isMethodName(token: XppNode | null): boolean {
  return token?.parent?.is('method_declaration') === true && isDeclaredName(token)
}

/** Whether the token is the name of the class or method that is declared here. */
function isDeclaredName(token: XppNode): boolean {
  const { parent } = token
  const isDeclaration =
    parent?.is('class_declaration') || parent?.is('interface_declaration') || parent?.is('method_declaration')
  return isDeclaration === true && parent!.field('name')?.index === token.index
}

function isTypeName(token: XppNode, before?: string): boolean {
  if (before === 'new' || before === 'as' || before === 'is' || before === 'extends') return true
  const { parent } = token
  if (token.is('type_identifier') || parent?.is('type')) return true
  return (parent?.is('class_declaration') || parent?.is('interface_declaration')) ?? false
}

function typeNameOf(type: XppNode | null): string | null {
  return type?.child('type_identifier')?.text ?? null
}

/** Returns the bracket that the closing one belongs to. */
function openingOf(closing: XppNode): XppNode | null {
  let depth = 0
  for (let token: XppNode | null = closing; token; token = token.previousToken) {
    if (token.text === ')' || token.text === ']') depth++
    else if ((token.text === '(' || token.text === '[') && --depth === 0) return token
    else if (token.text === '{' || token.text === '}') return null
  }
  return null
}
