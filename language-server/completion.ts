import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import { type CodePosition, declaredNames, enclosingMethod, isInScope } from './code-position'
import { type CompletionRow, completionNames, MAX_COMPLETION_NAMES } from './completion-names'
import { intrinsicArgumentAfter } from './intrinsic-functions'
import { macroNames } from './macros'
import { isIndex, type Member, mapsOfTable } from './members'
import { createNameResolver, type NameResolver } from './name-resolution'
import { uniqueByName, wordStart } from './words'
import type { WorkspaceIndex } from './workspace'

export interface XppCompletionItem {
  label: string
  kind: 'keyword' | 'variable' | 'method' | 'field' | 'enumMember' | CompletionRow['kind']
  detail?: string
  /** Determines the order in the suggestion list. */
  sortText: string
}

interface XppCompletions {
  items: XppCompletionItem[]
  /** Whether the list was truncated, so that the editor must request it again after the next character. */
  isIncomplete: boolean
}

// In the order in which they are offered.
const XPP_KEYWORDS = (
  'class interface enum extends implements public private protected static abstract final server client display ' +
  'edit if else switch case default while do for break continue retry return throw try catch finally new this ' +
  'super null true false select from where order by group join exists notexists outer asc as desc sum avg ' +
  'average count minof maxof firstonly firstonly10 firstonly100 firstonly1000 firstfast reverse forupdate ' +
  'nofetch pessimisticlock optimisticlock crosscompany forceselectorder forcenestedloop forceliterals ' +
  'forceplaceholders validtimestate ttsbegin ttscommit ttsabort div mod like in delegate void int int64 real str ' +
  'boolean date utcdatetime timeofday guid anytype container'
).split(' ')

/** Returns the names that can be written at the position. */
export function computeCompletionItems(code: CodePosition, workspace: WorkspaceIndex | null): XppCompletions {
  const { tree, offset } = code
  const start = wordStart(tree.text, offset)
  const prefix = tree.text.slice(start, offset)
  const previous = tokenBefore(tree, start)
  if (previous === 'text') return { items: [], isIncomplete: false }
  const resolver = createNameResolver(code, workspace)
  const argument = intrinsicArgumentAfter(previous)
  if (argument?.arguments.length === 0) {
    const elements = workspace ? completionNames(workspace, prefix, argument.category.isElement) : []
    return { items: elements.map(toItem(1)), isIncomplete: elements.length === MAX_COMPLETION_NAMES }
  }
  if (tree.text[start - 1] === '#') {
    const macros = macroNames(code, workspace).filter((name) => beginsWith(name, prefix))
    return {
      items: macros.map((name) => ({ name, kind: 'variable' as const })).map(toItem(1)),
      isIncomplete: false,
    }
  }
  const members = argument ? resolver.membersFor(argument) : membersAfter(code, workspace, resolver, previous)
  if (members) {
    const matching = [...members].filter(({ name }) => beginsWith(name, prefix))
    // A table can have a field and a method of the same name.
    const rows = uniqueByName(matching, ({ name, kind }) => (kind === 'method' ? `${name}()` : name))
    return { items: rows.map(toRow).map(toItem(1)), isIncomplete: false }
  }
  if (previous && /^(new|as|is|extends|implements)$/i.test(previous.text)) {
    const isWanted = /^[ai]s$/i.test(previous.text) ? undefined : (type: string) => type === 'AxClass'
    const types = workspace ? completionNames(workspace, prefix, isWanted) : []
    return { items: types.map(toItem(1)), isIncomplete: types.length === MAX_COMPLETION_NAMES }
  }
  const table = previous && (tableAfterFields(resolver, previous) ?? resolver.queriedTable(previous))
  const fields = table ? [...resolver.membersOf(table)].filter(({ kind }) => kind === 'field') : []
  const locals = [
    ...uniqueByName(fields, ({ name }) => name).map(toRow),
    ...namesInScope(code, resolver).map((name) => ({ name, kind: 'variable' as const })),
  ]
  const keywords = XPP_KEYWORDS.filter((keyword) => beginsWith(keyword, prefix))
  // The methods of this class are called like functions.
  const functions = prefix === '' ? [] : [...resolver.membersOf('Global')].filter(({ isStatic }) => isStatic)
  const names = workspace ? completionNames(workspace, prefix) : []
  return {
    items: [
      ...locals.map(toItem(1)).filter(({ label }) => beginsWith(label, prefix)),
      ...keywords.map((label, at) => ({ label, kind: 'keyword' as const, sortText: sortText(2, at) })),
      ...[...functions.filter(({ name }) => beginsWith(name, prefix)).map(toRow), ...names].map(toItem(3)),
    ],
    isIncomplete: names.length === MAX_COMPLETION_NAMES,
  }
}

/** Returns the table of a query whose list of fields is being typed after the token. */
function tableAfterFields({ typeOf }: NameResolver, token: XppNode): string | null {
  let next = token.nextToken
  // An empty list makes the parser read "from" as a name.
  const isFrom = () => next?.text.toLowerCase() === 'from'
  while (!isFrom() && (next?.text === ',' || next?.is('identifier'))) next = next.nextToken
  return isFrom() ? typeOf(next!.nextToken) : null
}

/** Returns the last token before the offset, or 'text' inside a comment or a string. */
function tokenBefore(tree: XppTree, offset: number): XppNode | 'text' | null {
  const end = tree.text.slice(0, offset).trimEnd().length
  if (end === 0) return null
  const node = tree.nodeAtOffset(end - 1)
  const isText = node.is('comment') || node.is('string_literal') || node.is('string_text')
  // A line comment and a string without its closing quote mark end with their line.
  const isClosed = node.is('comment') ? node.text.endsWith('*/') : node.is('string_literal')
  if (isText && (offset < node.endOffset || (offset === node.endOffset && !isClosed))) return 'text'
  return tree.isToken(node.index) ? node : node.previousToken
}

/** Returns the members that can follow the token; null where a new expression or statement begins. */
function membersAfter(
  { tree, offset }: CodePosition,
  workspace: WorkspaceIndex | null,
  { ownType, accessCheck, membersOf, typeOf, mapBefore, queriedTable }: NameResolver,
  token: XppNode | null,
): Iterable<Member> | null {
  if (token?.closest('index_clause') && /^(?:index|hint)$/i.test(token.text)) {
    const table = queriedTable(token)
    return table === null ? [] : [...membersOf(table)].filter(isIndex)
  }
  // The point of a number that is being typed is a part of its token.
  if (token?.text.endsWith('.') || token?.text === '::') {
    const map = token.text === '::' ? mapBefore(token) : null
    const isStatic = token.text === '::' && map === null
    const type = isStatic ? (token.previousToken?.text ?? null) : (map ?? typeOf(token.previousToken))
    if (type === null) return []
    const maps = token.text === '::' ? [] : mapsOfTable(workspace, type)
    const members = [...membersOf(type)].filter(
      (member) => member.kind !== 'part' && member.isStatic === isStatic,
    )
    const isAccessible = accessCheck()
    const inaccessible = new Set(members.filter((member) => !isAccessible(member)))
    return [...members.filter((member) => !inaccessible.has(member)), ...maps, ...inaccessible]
  }
  if (token?.text.toLowerCase() === 'next' && ownType?.base) {
    // A method of an extension class can only call on the method that it wraps.
    const name = enclosingMethod(tree, offset)?.field('name')?.text
    const wrapped = name ? [...membersOf(ownType.base, name)].filter(({ kind }) => kind === 'method') : []
    if (wrapped.length > 0) return wrapped
  }
  return null
}

function toRow({ name, kind, declaration }: Member) {
  return {
    name,
    kind: kind === 'part' ? ('field' as const) : kind,
    ...(kind === 'method' && declaration && { detail: declaration }),
  }
}

function toItem(group: number) {
  return (
    { name, ...rest }: Omit<XppCompletionItem, 'label' | 'sortText'> & { name: string },
    at: number,
  ) => ({
    label: name,
    ...rest,
    sortText: `${sortText(group, at)}_${name}`,
  })
}

function sortText(group: number, at: number): string {
  return `${group}_${String(at).padStart(4, '0')}`
}

/** Returns the variables before the position, the local functions, and the fields that the method can name. */
function namesInScope(
  { tree, offset }: CodePosition,
  { classFields, accessCheck, formVariables }: NameResolver,
): string[] {
  const method = enclosingMethod(tree, offset)
  const declarations = method
    ? [
        ...[...method.descendants('parameter', 'variable_declaration')].filter(
          (declaration) => declaration.endOffset <= offset && isInScope(declaration, offset),
        ),
      ]
    : [...tree.root.descendants('field_declaration')]
  const names = [
    ...declarations.flatMap(declaredNames).map(({ text }) => text),
    ...[...(method?.descendants('local_function') ?? [])].map((local) => local.field('name')?.text ?? ''),
    ...[...classFields()].filter(accessCheck()).map(({ name }) => name),
    ...formVariables,
  ]
  return uniqueByName(names, (name) => name)
}

function beginsWith(name: string, prefix: string): boolean {
  return name.toLowerCase().startsWith(prefix.toLowerCase())
}
