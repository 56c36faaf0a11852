import { tableOfDataSource } from '@tarn-forge/metadata-index/data-bindings'
import type { XppNode } from '@tarn-forge/xpp-parser'
import { type CodePosition, enclosingMethod, locationInDocument } from './code-position'
import type { IntrinsicArgument } from './intrinsic-functions'
import {
  classFieldsOf,
  createAccessCheck,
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
  /** Returns a function that reports whether the code at the position can name a member. */
  accessCheck(): (member: Member) => boolean
  /** Returns the member of a type that an access means. */
  memberNamed(type: string | null, name: string, access: MemberAccess): NameDeclaration[]
  /** Returns the method of the class, table or form at the position. */
  ownMethod(name: string): NameDeclaration[]
  /** Returns what is called with a name that no type or value precedes. */
  calledFunction(token: XppNode): NameDeclaration[]
}

/** How code names a member. Many tables have a field and a method of the same name, such as `Status` and `status()`. */
export interface MemberAccess {
  /** Whether it is accessed on the type itself, and not on a value. */
  isStatic: boolean
  isMethod: boolean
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
          if (accepts(member)) yield { ...member, formPart: ownerType === 'AxForm' ? null : undefined }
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

  function memberNamed(
    type: string | null,
    name: string,
    { isStatic, isMethod }: MemberAccess,
  ): NameDeclaration[] {
    if (type === null) return []
    let best: Member | undefined
    let bestRank = -1
    for (const found of members(type, name)) {
      // A field isn't called, but a method can be named before its bracket is typed.
      if (found.kind === 'part' || (isMethod && found.kind === 'field')) continue
      const rank = Number((found.kind === 'method') === isMethod) * 2 + Number(found.isStatic === isStatic)
      if (rank <= bestRank) continue
      best = found
      bestRank = rank
      if (rank === 3) break
    }
    if (best) return [best.owner === RECORD_OWNER && RETURNS_SAME_TABLE.test(name) ? { ...best, type } : best]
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
    if (token.is('super')) {
      const overridden = method?.field('name')?.text ?? ''
      return memberNamed(current?.base ?? null, overridden, { isStatic: false, isMethod: true })
    }
    for (const node of method?.descendants('local_function') ?? []) {
      const declared = node.field('name')
      if (declared && isSameName(declared.text, name)) return [localFunction(node, declared)]
    }
    const found = memberNamed('Global', name, { isStatic: true, isMethod: true })
    return found.length > 0 ? found : ownMethod(name)
  }

  function localFunction(node: XppNode, name: XppNode): NameDeclaration {
    const type = node.child('type')
    return {
      declaration: `${type?.text ?? ''} ${name.text}${node.child('parameter_list')?.text ?? ''}`,
      owner: null,
      kind: 'local',
      localOffset: name.startOffset,
      type: type?.child('type_identifier')?.text ?? null,
      locate: () => locationInDocument(code, code, name),
    }
  }

  return {
    membersOf: members,
    membersFor,
    // The methods of all parts of a form can use the fields of the form.
    classFields: (name) => ownTypes.flatMap((own) => [...classFieldsOf(workspace, own, name)]),
    accessCheck: () => createAccessCheck(workspace, ownTypes),
    memberNamed,
    ownMethod,
    calledFunction,
  }
}
