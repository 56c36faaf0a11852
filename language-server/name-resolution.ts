// Definition, hover, completion and references all resolve names in code here, with a resolver each for types, members
// and variables. The members of an open document come from its text, all others from the index.
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import type { XppNode } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { type CodePosition, locationInDocument } from './code-position'
import { attributeClass, elementDeclarations } from './element-declarations'
import type { FormPart } from './form-part'
import { intrinsicArgumentAfter } from './intrinsic-functions'
import { findMacro } from './macros'
import type { TableField } from './markup-names'
import { createMemberResolver, type MemberResolver } from './member-resolver'
import { isIndex, isSameName, type Member, type OwnType, XPP_TYPES } from './members'
import { canName, isAttributeName, isQueriedField } from './name-syntax'
import { ownTypesAt } from './own-type'
import { createTypeResolver, type TypeResolver } from './type-resolver'
import { createVariableResolver, type VariableResolver } from './variable-resolver'
import { wordAt, wordStart } from './words'
import type { WorkspaceIndex } from './workspace'

/** What a name in X++ code refers to. */
export interface NameDeclaration {
  /** The declaration in brief, such as `CustTable custTable` or a signature. Null if not known. */
  declaration: string | null
  /** The type or model that declares it. Null for local variables. */
  owner: string | null
  /** For a method that a form declares. */
  formPart?: FormPart
  /** The type of the value, for the members after a dot. Null for types without members, or if not known. */
  type: string | null
  /** The type of an element, such as "AxTable". Absent for anything else. */
  elementType?: string
  /** What kind of member or variable it is. Absent for elements and macros. */
  kind?: Member['kind'] | 'local'
  /** The type of the XML element that declares a field or a part. */
  partType?: string
  /** Whether code outside the class, its subclasses and its extensions can name a field. */
  isPublic?: boolean
  /** Where a local variable or function is declared in the tree. */
  localOffset?: number
  /** Null if it is built into the platform. */
  locate(): Location | null
}

export interface NameResolver extends MemberResolver, TypeResolver, Pick<VariableResolver, 'formVariables'> {
  /** Returns the declarations of the name in a token. There is more than one only for elements of equal names. */
  declarationsOf(token: XppNode): NameDeclaration[]
  /**
   * Returns the declarations of the name at an offset in the tree's text; null if there is no name in the code. The
   * text of a macro has no tokens, but most of its names are variables: the list of fields that a class packs, for
   * example.
   */
  declarationsAt(offset: number): NameDeclaration[] | null
  /** The class, table or form in which the position is. */
  ownType: OwnType | null
}

/** Returns the token of the word that the position touches; null outside code. */
function nameTokenAt({ tree, offset }: Pick<CodePosition, 'tree' | 'offset'>): XppNode | null {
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

/** A name in X++ code. Resolving it takes much longer than what is asked of it afterwards. */
export interface ResolvedName {
  name: string
  /** Null in comments, strings and the text of macros. */
  token: XppNode | null
  declaration: NameDeclaration | undefined
  resolver: NameResolver
}

export function resolveName(code: CodePosition, workspace: WorkspaceIndex | null): ResolvedName {
  const resolver = createNameResolver(code, workspace)
  const [declaration] = resolver.declarationsAt(code.offset) ?? []
  return { name: wordAt(code.tree.text, code.offset) ?? '', token: nameTokenAt(code), declaration, resolver }
}

/** Returns the field of a table or view; null for any other name. */
export function namedField({ name, declaration }: ResolvedName): TableField | null {
  return declaration?.owner && declaration.partType?.endsWith('Field')
    ? { table: declaration.owner, name }
    : null
}

export interface EnumValue {
  enumName: string
  value: string
}

/** Returns the value of an enum; null for any other name. */
export function namedEnumValue({ name, declaration }: ResolvedName): EnumValue | null {
  return declaration?.kind === 'enumMember' && declaration.owner
    ? { enumName: declaration.owner, value: name }
    : null
}

/** Whether the name is that of a class, a table or another element. */
export function namesElement({ token, declaration }: ResolvedName): boolean {
  if (!token || isMethodName(token) || declaration?.kind !== undefined) return false
  // The type of an element is the element itself.
  return (
    isDeclaredName(token) ||
    (declaration !== undefined && isAttributeName(token)) ||
    isSameName(declaration?.type ?? '', token.text)
  )
}

/** Where a method is declared. */
export interface MethodOwner {
  /** The type that callers of the method name. */
  owner: string | null
  /** The element with the method's code. For a method of an extension class, that class. */
  declaredIn: string | null
  /** For a method that a form declares. */
  formPart?: FormPart
}

/** Returns the type that callers of a method name, and the element with its code. Returns null for any other name. */
export function namedMethod({ token, declaration, resolver: { ownType } }: ResolvedName): MethodOwner | null {
  const isMethod = declaration?.kind === 'method' || isMethodName(token)
  if (!isMethod || !declaration?.owner) return null
  const { owner, formPart } = declaration
  // An extension class adds its methods to another type.
  const isInExtension = ownType && isSameName(ownType.name, owner) && /_Extension$/i.test(owner)
  return { owner: isInExtension ? ownType.base : owner, declaredIn: owner, formPart }
}

export function createNameResolver(code: CodePosition, workspace: WorkspaceIndex | null): NameResolver {
  const { tree } = code
  const own = ownTypesAt(code, workspace)
  const types = createTypeResolver(own, declarationsOf)
  const members = createMemberResolver(code, workspace, own)
  const { variableNamed, formVariables } = createVariableResolver(
    code,
    own,
    members.classFields,
    types.typeOf,
  )
  const { memberNamed, membersOf, membersFor } = members
  const elements = (name: string, isWanted: (type: string) => boolean) =>
    elementDeclarations(workspace, name, isWanted)
  const typesNamed = (name: string) => elements(name, (type) => XPP_TYPES.includes(type))

  function declarationsAt(offset: number): NameDeclaration[] | null {
    const token = nameTokenAt({ tree, offset })
    if (token) return declarationsOf(token)
    const word = wordAt(tree.text, offset)
    if (!word || !tree.nodeAtOffset(wordStart(tree.text, offset)).is('macro_directive')) return null
    return variableNamed(word, offset)
  }

  function declarationsOf(token: XppNode): NameDeclaration[] {
    const name = token.text.replace(/^@/, '')
    const previous = token.previousToken
    const next = token.nextToken
    const before = previous?.text.toLowerCase()
    if (token.is('macro_name')) return findMacro(name.slice(1), code, workspace)
    // A record calls the method of a map: record.Map::method().
    if (before === '.' && next?.text === '::') return elements(name, (type) => type === 'AxMap')
    if (before === '.' || before === '::') {
      const map = before === '::' ? types.mapBefore(previous!) : null
      const isStatic = before === '::' && map === null
      const type = isStatic ? qualifierBefore(previous!) : (map ?? types.typeOf(previous!.previousToken))
      const isMethod = canName('method', token)
      return memberNamed(type, name, { isStatic, isMethod })
    }
    if (isDeclaredName(token)) return [declaredHere(token)]
    if (next?.text === '::' || isTypeName(token, before)) return typesNamed(name)
    if (isAttributeName(token)) return elements(attributeClass(workspace, name), (type) => type === 'AxClass')
    const argument = intrinsicArgumentAfter(previous)
    if (argument) {
      if (argument.arguments.length === 0) return elements(name, argument.category.isElement)
      const [found] = membersFor(argument, name)
      return found ? [found] : []
    }
    const isTarget = token.parent?.is('field_item') && before === 'insert_recordset'
    if (next?.text === '(' && !isTarget) return members.calledFunction(token)
    const inQuery = queriedMember(token, name)
    if (inQuery) return [inQuery]
    // Only what is inserted into another table can be a variable.
    if (isQueriedField(token) && !token.closest('insert_recordset_statement')) return []
    const declared = variableNamed(name, token.startOffset)
    // A query can name a table itself instead of a variable.
    return declared.length > 0 ? declared : elements(name, (type) => RECORD_TYPES.includes(type))
  }

  /** Returns the field or index that a query names without its table. */
  function queriedMember(token: XppNode, name: string): Member | null {
    const table = types.queriedTable(token)
    const isWanted = token.parent?.is('index_clause') ? isIndex : ({ kind }: Member) => kind === 'field'
    for (const found of table === null ? [] : membersOf(table, name)) {
      if (isWanted(found)) return found
    }
    return null
  }

  /** Returns the declaration of the class or method whose name is the token. */
  function declaredHere(token: XppNode): NameDeclaration {
    const isMethod = token.parent!.is('method_declaration')
    const [own] = isMethod ? members.ownMethod(token.text) : []
    return {
      declaration: isMethod
        ? readMethodHeader(token.parent!.text).signature
        : `${token.parent!.children.find((child) => child.is('class') || child.is('interface'))?.text} ${token.text}`,
      owner: own?.owner ?? null,
      formPart: own?.formPart,
      type: null,
      locate: () => locationInDocument(code, code, token),
    }
  }

  return { ...members, ...types, declarationsOf, declarationsAt, ownType: own.current, formVariables }
}

/** Returns the type before "::", unless it is the last part of a .NET name. */
function qualifierBefore(separator: XppNode): string | null {
  const type = separator.previousToken
  return type && type.previousToken?.text !== '.' ? type.text : null
}

/** Whether the token is the name of a method in its declaration. */
export function isMethodName(token: XppNode | null): boolean {
  return token?.parent?.is('method_declaration') === true && isDeclaredName(token)
}

/** Whether the token is the name of the class or method that is declared here. */
export function isDeclaredName(token: XppNode): boolean {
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
