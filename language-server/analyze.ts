import { type NodeType, parseXpp, type XppNode, type XppTree } from '@tarn-forge/xpp-parser'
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
  parse(text: string): XppTree
}

/**
 * In characters. No class comes near this; what does is an export or generated data. It is taken as empty, so
 * that an answer about any document comes while the user still waits for it.
 */
export const LONGEST_PARSED_TEXT = 2_000_000

/** Whoever sees this many errors has opened something other than X++; more would only slow the editor down. */
const MOST_DIAGNOSTICS = 1000

const SYMBOL_NODES: Partial<Record<string, SymbolKind>> = {
  class_declaration: 'class',
  interface_declaration: 'interface',
  enum_declaration: 'enum',
  enum_member: 'enumMember',
  method_declaration: 'method',
  field_declaration: 'field',
}
const SYMBOL_CONTAINERS = new Set(['source_file', 'class_body', 'enum_declaration'])
const FOLD_REGION_NODES: NodeType[] = ['class_body', 'method_declaration', 'block']

let decided: XppParser | null | undefined

/** The parser, or null where the environment switches it off. The first call decides for the whole process. */
export function tryCreateXppParser(): XppParser | null {
  if (decided !== undefined) return decided
  decided = null
  if (process.env.XPP_PARSER_DISABLE === '1') {
    process.stderr.write(
      '[xpp-ls] native parser disabled via XPP_PARSER_DISABLE — diagnostics/symbols/hover disabled, index-backed features still work.\n',
    )
  } else {
    decided = { parse: (text) => parseXpp(text.length > LONGEST_PARSED_TEXT ? '' : text) }
  }
  return decided
}

export function createXppParser(): XppParser {
  const parser = tryCreateXppParser()
  if (!parser) throw new Error('xpp native parser binding unavailable')
  return parser
}

export function computeDiagnostics(tree: XppTree): SyntaxDiagnostic[] {
  const diagnostics: SyntaxDiagnostic[] = []
  for (const node of tree.errors()) {
    if (diagnostics.length === MOST_DIAGNOSTICS) break
    if (!node.isMissing && node.parent?.is('ERROR')) continue
    diagnostics.push({
      start: node.start,
      end: node.end,
      message: node.isMissing ? `Missing ${node.type}` : 'Syntax error',
    })
  }
  return diagnostics
}

/** The declarations, nested as in the text. Members of a method are no symbols. */
export function extractSymbols(tree: XppTree): XppSymbol[] {
  return symbolsIn(tree.root)
}

function symbolsIn(node: XppNode): XppSymbol[] {
  return node.children.flatMap((child) => {
    const kind = SYMBOL_NODES[child.type]
    if (!kind) return SYMBOL_CONTAINERS.has(child.type) ? symbolsIn(child) : []
    const { start, end } = child
    return { name: symbolName(child), kind, start, end, children: symbolsIn(child) }
  })
}

function symbolName(node: XppNode): string {
  const name = node.field('name') ?? node.child('identifier')
  return name ? name.text : node.text.split(/\s/, 1)[0]!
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

const LONGEST_SNIPPET = 60

/** What stands at a position, as Markdown: the node's type and the beginning of its text. */
export function nodeInfoAt(tree: XppTree, line: number, character: number): string | null {
  const node = tree.nodeAt(line, character)
  let snippet = ''
  for (const [word] of node.text.matchAll(/\S+/g)) {
    snippet += snippet ? ` ${word}` : word
    if (snippet.length > LONGEST_SNIPPET) break
  }
  if (snippet.length > LONGEST_SNIPPET) snippet = `${snippet.slice(0, LONGEST_SNIPPET - 3)}...`
  return snippet ? `\`${node.type}\` — \`${snippet}\`` : `\`${node.type}\``
}
