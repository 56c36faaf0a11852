import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import type { XppParser } from './analyze'
import { extractXppRegions, regionAtPosition, virtualSource, type XppRegion } from './cdata'
import { isXppDocument, type OpenDocument, type ParsedDocuments } from './parsed-documents'

/** Parsed X++ that is a part, or all, of a document. */
export interface CodeText {
  tree: XppTree
  /** The difference between an offset in the document and the same offset in the tree's text. */
  shift: number
}

/** A position in the X++ code of any kind of document. */
export interface CodePosition extends CodeText {
  /** The offset in the tree's text. */
  offset: number
  /** The class declaration, if it is a separate region. It declares the fields that the methods use. */
  header: CodeText | null
  document: { uri: string; text: string }
}

/** Returns the position in the X++ of a class, a table, a form or plain X++; null on markup. */
export function codePositionAt(
  parser: XppParser,
  parsed: ParsedDocuments,
  document: OpenDocument,
  position: Position,
): CodePosition | null {
  const text = document.getText()
  const place = { uri: document.uri, text }
  const tree = parsed.treeFor(document)
  if (tree) {
    const offset = tree.lines.offsetAt(position.line, position.character)
    return { tree, shift: 0, offset, header: null, document: place }
  }
  // Only an AxClass document is parsed as a whole, for its diagnostics. A form can have thousands of methods, so
  // only the one at the position is parsed, with the class declaration.
  const regions =
    parsed.virtualDocumentFor(document)?.regions ?? extractXppRegions(text).map((region) => ({ region }))
  const match = regionAtPosition(new LineStarts(text), regions, position.line, position.character)
  if (!match) return null
  const code = codeTextOf(parser, match.found)
  return {
    ...code,
    offset:
      match.found.region.start +
      match.found.region.lines.offsetAt(match.position.line, match.position.character) -
      code.shift,
    // Forms and queries store their class declaration as the first method.
    header: codeTextOf(parser, regions[0]!),
    document: place,
  }
}

/**
 * Yields the X++ regions of a document in which some of the offsets are, each with its offsets in the tree's text.
 * The offsets must be in order.
 */
export function* codePositionsIn(
  parser: XppParser,
  document: CodePosition['document'],
  offsets: Iterable<number>,
): Generator<[code: CodePosition, offsets: number[]], void, void> {
  const all = [...offsets]
  if (all.length === 0) return
  if (isXppDocument(document.uri)) {
    yield [{ tree: parser.parse(document.text), shift: 0, offset: all[0]!, header: null, document }, all]
    return
  }
  const regions = extractXppRegions(document.text)
  let header: CodeText | undefined
  let next = 0
  for (const region of regions) {
    while (all[next]! < region.start) next++
    const first = next
    while (all[next]! < region.start + region.text.length) next++
    if (first === next) continue
    header ??= codeTextOf(parser, { region: regions[0]! })
    const code = codeInRegion(parser, document, region, header)
    yield [code, all.slice(first, next).map((offset) => offset - code.shift)]
  }
}

/** Returns the start of a region's code. */
export function codeInRegion(
  parser: XppParser,
  document: CodePosition['document'],
  region: XppRegion,
  header: CodeText | null = null,
): CodePosition {
  const code = codeTextOf(parser, { region })
  return { ...code, offset: region.start - code.shift, header, document }
}

function codeTextOf(parser: XppParser, { region, tree }: { region: XppRegion; tree?: XppTree }): CodeText {
  const { text, rowOffset } = virtualSource(region)
  const wrapperLength = rowOffset === 0 ? 0 : text.indexOf('\n') + 1
  return { tree: tree ?? parser.parse(text), shift: region.start - wrapperLength }
}

/** Returns the location of a node in the document that contains its code. */
export function locationInDocument(
  { document }: CodePosition,
  { shift }: CodeText,
  node: Pick<XppNode, 'startOffset' | 'endOffset'>,
): Location {
  const lines = new LineStarts(document.text)
  return {
    uri: document.uri,
    range: {
      start: lines.positionAt(node.startOffset + shift),
      end: lines.positionAt(node.endOffset + shift),
    },
  }
}

/** The declarations in each tree, by the names that they declare in lower case. */
const declarations = new WeakMap<XppTree, Map<string, XppNode[]>>()

/** Returns the identifiers in the tree that declare the name as a variable, a parameter or a field. */
function declaredAs(tree: XppTree, name: string): readonly XppNode[] {
  let known = declarations.get(tree)
  if (!known) {
    declarations.set(tree, (known = new Map()))
    for (const node of tree.root.descendants('variable_declaration', 'parameter', 'field_declaration')) {
      for (const declared of declaredNames(node)) {
        const key = declared.text.toLowerCase()
        const others = known.get(key)
        if (others) others.push(declared)
        else known.set(key, [declared])
      }
    }
  }
  return known.get(name.toLowerCase()) ?? []
}

/**
 * Returns the identifier that declares the name: the nearest one before the offset in the same method, otherwise a
 * field, otherwise one in another method if a syntax error may have split the current method in two.
 */
export function findDeclaration(tree: XppTree, name: string, offset: number): XppNode | null {
  const method = enclosingMethod(tree, offset)
  let nearest: XppNode | null = null
  let nearestRank = tree.errorCount > 0 ? 0 : 1
  for (const declared of declaredAs(tree, name)) {
    const parent = declared.parent!
    const node = parent.is('init_declarator') ? parent.parent! : parent
    const isField = node.is('field_declaration')
    if (declared.startOffset > offset && !isField) continue
    const isOwn = !isField && node.closest('method_declaration')?.index === method?.index
    const rank = isOwn && isInScope(node, offset) ? 2 : isField ? 1 : 0
    if (rank < nearestRank) continue
    nearest = declared
    nearestRank = rank
  }
  return nearest
}

/** Whether the block, loop or local function that a variable or parameter belongs to extends to the offset. */
export function isInScope(declaration: XppNode, offset: number): boolean {
  let scope = declaration.parent
  while (scope && !SCOPES.some((type) => scope!.is(type))) scope = scope.parent
  if (!scope || offset <= scope.endOffset) return true
  // A block whose closing brace is not typed yet extends beyond the end of its node.
  const end = scope.is('block') ? scope.children.at(-1) : null
  return end != null && (end.isMissing || end.type !== '}')
}

/** Returns the identifiers that a declaration of variables, fields or a parameter declares. */
export function declaredNames(declaration: XppNode): XppNode[] {
  if (declaration.is('field_declaration')) return declaration.childrenOfType('identifier')
  // A second identifier is the default value.
  const declarators = declaration.is('parameter')
    ? [declaration]
    : declaration.childrenOfType('init_declarator')
  return declarators.flatMap((declarator) => declarator.child('identifier') ?? [])
}

const SCOPES = ['block', 'for_statement', 'using_statement', 'local_function'] as const

export function enclosingMethod(tree: XppTree, offset: number): XppNode | null {
  const method = tree.nodeAtOffset(offset).closest('method_declaration')
  if (method) return method
  // A method whose closing brace is not typed yet extends beyond the end of its node.
  let last: XppNode | null = null
  for (const node of tree.root.descendants('method_declaration')) {
    if (node.endOffset > offset) break
    last = node
  }
  const end = last?.field('body')?.children.at(-1)
  return end && (end.isMissing || end.type !== '}') ? last : null
}
