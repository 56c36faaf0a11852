import { tableOfDataSource } from '@tarn-forge/metadata-index/data-bindings'
import type { XppNode } from '@tarn-forge/xpp-parser'
import { type CodePosition, enclosingMethod, locationInDocument } from './code-position'
import type { IntrinsicArgument } from './intrinsic-functions'
import {
  classFieldsOf,
  extensionMethods,
  indexedMembers,
  isSameName,
  type Member,
  membersOf,
  ownersNamed,
  RECORD_OWNER,
} from './members'
import type { NameDeclaration } from './name-resolution'
import type { OwnTypes } from './own-type'
import { readIndexedFile, type WorkspaceIndex } from './workspace'

export interface MemberResolver {
  /** Yields the members of a type, with those of the open document up to date. */
  membersOf(type: string, name?: string): Iterable<Member>
  /** Yields the members that an argument of an intrinsic function can name. */
  membersFor(argument: IntrinsicArgument, name?: string): Iterable<Member>
  /** Yields the fields that the method at the position can name without "this". */
  classFields(name?: string): Iterable<Member>
  /** Returns the member that is accessed on a value of the type or, if static, on the type itself. */
  memberNamed(type: string | null, name: string, isStatic: boolean): NameDeclaration[]
  /** Returns the method of the class, table or form at the position. */
  ownMethod(name: string): NameDeclaration[]
  /** Returns what is called with a name that no type or value precedes. */
  calledFunction(token: XppNode): NameDeclaration[]
}

/** Methods of every record that return one of the same table. */
const RETURNS_SAME_TABLE = /^(data|orig)$/i

/** Resolves the members of types and the functions without a type, as seen from the position. */
export function createMemberResolver(
  code: CodePosition,
  workspace: WorkspaceIndex | null,
  { current, form, partType }: OwnTypes,
): MemberResolver {
  const ownTypes = [...new Set([current, form])].filter((own) => own !== null)

  function members(type: string, name?: string): Iterable<Member> {
    const part = partType(type) ?? partType((type === current?.name && current.base) || '')
    return membersOf(workspace, part ? [...ownTypes, part] : ownTypes, type, name)
  }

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

  function memberNamed(type: string | null, name: string, isStatic: boolean): NameDeclaration[] {
    if (type === null) return []
    let other: Member | undefined
    for (const found of members(type, name)) {
      if (found.kind === 'part') continue
      if (found.isStatic === isStatic) {
        return [found.owner === RECORD_OWNER && RETURNS_SAME_TABLE.test(name) ? { ...found, type } : found]
      }
      other ??= found
    }
    if (other) return [other]
    const [extension] = isStatic || !workspace ? [] : extensionMethods(workspace, type, name)
    return extension ? [extension] : []
  }

  function ownMethod(name: string): NameDeclaration[] {
    const found = current?.members.find((own) => own.kind === 'method' && isSameName(own.name, name))
    return found ? [found] : []
  }

  function calledFunction(token: XppNode): NameDeclaration[] {
    const name = token.text
    if (token.previousToken?.is('next')) {
      const wrapped = current?.base && [...members(current.base, name)].find(({ kind }) => kind === 'method')
      return wrapped ? [wrapped] : []
    }
    const method = enclosingMethod(code.tree, token.startOffset)
    if (token.is('super')) return memberNamed(current?.base ?? null, method?.field('name')?.text ?? '', false)
    for (const node of method?.descendants('local_function') ?? []) {
      const declared = node.field('name')
      if (declared && isSameName(declared.text, name)) return [localFunction(node, declared)]
    }
    const found = memberNamed('Global', name, true)
    return found.length > 0 ? found : ownMethod(name)
  }

  function localFunction(node: XppNode, name: XppNode): NameDeclaration {
    const type = node.child('type')
    return {
      declaration: `${type?.text ?? ''} ${name.text}${node.child('parameter_list')?.text ?? ''}`,
      owner: null,
      type: type?.child('type_identifier')?.text ?? null,
      locate: () => locationInDocument(code, code, name),
    }
  }

  return {
    membersOf: members,
    membersFor,
    // The methods of all parts of a form can use the fields of the form.
    classFields: (name) => ownTypes.flatMap((own) => [...classFieldsOf(workspace, own, name)]),
    memberNamed,
    ownMethod,
    calledFunction,
  }
}
