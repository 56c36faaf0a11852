import {
  type MacroDefinitions,
  type NodeType,
  parseXpp,
  type XppNode,
  type XppTree,
} from '@tarn-forge/xpp-parser'
import type { Range } from 'vscode-languageserver/node'

export interface SyntaxDiagnostic extends Range {
  message: string
}

export interface XppSymbol extends Range {
  name: string
  kind: SymbolKind
  children: XppSymbol[]
}

export type SymbolKind = 'class' | 'interface' | 'enum' | 'enumMember' | 'method' | 'field'

export interface FoldingSpan {
  startLine: number
  endLine: number
  kind: 'comment' | 'region'
}

export interface XppParser {
  parse(text: string, outerMacros?: MacroDefinitions): XppTree
}

/**
 * In characters. Longer texts are exports or generated data, never classes. They are parsed as empty, so that
 * requests stay fast.
 */
export const MAX_PARSED_LENGTH = 2_000_000

/** Of errors, and of findings. More would only slow the editor down; a document with this many errors is not X++. */
export const MAX_DIAGNOSTICS = 1000

/** A list with more symbols comes from text that isn't X++; sending it would block every process on its way. */
const MAX_SIBLING_SYMBOLS = 10_000

const SYMBOL_NODES: Partial<Record<NodeType, SymbolKind>> = {
  class_declaration: 'class',
  interface_declaration: 'interface',
  enum_declaration: 'enum',
  enum_member: 'enumMember',
  method_declaration: 'method',
  field_declaration: 'field',
}
const SYMBOL_NODE_TYPES = Object.keys(SYMBOL_NODES) as NodeType[]
const FOLD_REGION_NODES: NodeType[] = ['class_body', 'method_declaration', 'block']

let cachedParser: XppParser | null | undefined

/** Returns the parser, or null if `XPP_PARSER_DISABLE` is set. The first result is cached for the process. */
export function tryCreateXppParser(): XppParser | null {
  if (cachedParser !== undefined) return cachedParser
  cachedParser = null
  if (process.env.XPP_PARSER_DISABLE === '1') {
    process.stderr.write(
      '[xpp-ls] X++ parser disabled via XPP_PARSER_DISABLE — diagnostics/symbols/hover disabled, index-backed features still work.\n',
    )
  } else {
    cachedParser = { parse: (text, macros) => parseXpp(text.length > MAX_PARSED_LENGTH ? '' : text, macros) }
  }
  return cachedParser
}

export function computeDiagnostics(tree: XppTree): SyntaxDiagnostic[] {
  const diagnostics: SyntaxDiagnostic[] = []
  for (const node of tree.errors()) {
    if (diagnostics.length === MAX_DIAGNOSTICS) break
    if (!node.isMissing && node.parent?.is('ERROR')) continue
    diagnostics.push({
      start: node.start,
      end: node.end,
      message: node.isMissing ? `Missing ${node.type}` : 'Syntax error',
    })
  }
  return diagnostics
}

/** Returns the declarations as a tree. Declarations inside methods are not included. */
export function extractSymbols(tree: XppTree): XppSymbol[] {
  return symbolsIn(tree.root)
}

function symbolsIn(node: XppNode): XppSymbol[] {
  const found = node.childrenOfType('class_body', ...SYMBOL_NODE_TYPES).slice(0, MAX_SIBLING_SYMBOLS)
  return found.flatMap((child) => {
    const kind = SYMBOL_NODES[child.type as NodeType]
    if (!kind) return symbolsIn(child)
    const { start, end } = child
    return { name: symbolName(child), kind, start, end, children: symbolsIn(child) }
  })
}

function symbolName(node: XppNode): string {
  const name = node.field('name') ?? node.child('identifier')
  return name ? name.text : node.text.replace(/\s.*/s, '')
}

export function computeFoldingRanges(tree: XppTree): FoldingSpan[] {
  const spans: FoldingSpan[] = []
  for (const node of tree.root.descendants('comment', ...FOLD_REGION_NODES)) {
    const startLine = node.start.line
    const endLine = node.end.line
    if (endLine > startLine)
      spans.push({ startLine, endLine, kind: node.is('comment') ? 'comment' : 'region' })
  }
  return spans
}

const MAX_SNIPPET_LENGTH = 60

/** Returns the hover text for a position, as Markdown: the node type and the beginning of its text. */
export function nodeInfoAt(tree: XppTree, line: number, character: number): string | null {
  const node = tree.nodeAt(line, character)
  let snippet = ''
  for (const [word] of node.text.matchAll(/\S+/g)) {
    snippet += snippet ? ` ${word}` : word
    if (snippet.length > MAX_SNIPPET_LENGTH) break
  }
  if (snippet.length > MAX_SNIPPET_LENGTH) snippet = `${snippet.slice(0, MAX_SNIPPET_LENGTH - 3)}...`
  return snippet ? `${codeSpan(node.type)} — ${codeSpan(snippet)}` : codeSpan(node.type)
}

/** Wraps text in a Markdown code span that backticks in the text cannot close. */
export function codeSpan(text: string): string {
  const longestRun = Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longestRun + 1)
  const padding = text.startsWith('`') || text.endsWith('`') ? ' ' : ''
  return `${fence}${padding}${text}${padding}${fence}`
}
