import type { XppTree } from '@tarn-forge/xpp-parser'
import {
  type CodePosition,
  declaredNames,
  enclosingMethod,
  receiverBeforeDot,
  variableTypeAt,
} from './code-position'
import {
  type CompletionRow,
  completionMembers,
  completionNames,
  MAX_COMPLETION_NAMES,
} from './completion-names'
import { uniqueByName, wordStart } from './words'
import type { WorkspaceIndex } from './workspace'

export interface XppCompletionItem {
  label: string
  kind: 'keyword' | 'variable' | CompletionRow['kind']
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

/** Returns the members of a variable's type after a dot, and otherwise locals, keywords and type names. */
export function computeCompletionItems(
  position: CodePosition,
  workspace: WorkspaceIndex | null,
): XppCompletions {
  const { tree, offset } = position
  const member = receiverBeforeDot(tree.text, offset)
  if (member) {
    const type = workspace && variableTypeAt(position, member.receiver)
    const members = type ? completionMembers(workspace, type) : []
    return {
      items: members.filter(({ name }) => beginsWith(name, member.prefix)).map(toItem(1)),
      isIncomplete: false,
    }
  }
  const prefix = tree.text.slice(wordStart(tree.text, offset), offset)
  const locals = localsInScope(tree, offset).map((name) => ({ name, kind: 'variable' as const }))
  const keywords = XPP_KEYWORDS.filter((keyword) => beginsWith(keyword, prefix))
  const names = workspace ? completionNames(workspace, prefix) : []
  return {
    items: [
      ...locals.map(toItem(1)).filter(({ label }) => beginsWith(label, prefix)),
      ...keywords.map((label, at) => ({ label, kind: 'keyword' as const, sortText: sortText(2, at) })),
      ...names.map(toItem(3)),
    ],
    isIncomplete: names.length === MAX_COMPLETION_NAMES,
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

/** Returns the parameters and earlier variables inside a method, and the fields of the class outside one. */
function localsInScope(tree: XppTree, offset: number): string[] {
  const method = enclosingMethod(tree, offset)
  const declarations = method
    ? [
        ...(method.child('parameter_list')?.childrenOfType('parameter') ?? []),
        ...[...method.descendants('variable_declaration')].filter(({ endOffset }) => endOffset <= offset),
      ]
    : [...tree.root.descendants('field_declaration')]
  return uniqueByName(declarations.flatMap(declaredNames), (name) => name)
}

function beginsWith(name: string, prefix: string): boolean {
  return name.toLowerCase().startsWith(prefix.toLowerCase())
}
