import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { XppParser } from './analyze'
import { extractXppRegions, regionAtPosition, virtualSource } from './cdata'
import type { OpenDocument, ParsedDocuments } from './parsed-documents'
import { wordStart } from './words'

/** A position in parsed X++ code, independent of the kind of document. */
export interface CodePosition {
  tree: XppTree
  /** The offset in the tree's text. */
  offset: number
  /** The class declaration, if it is a separate region. It declares the fields that the methods use. */
  header: XppTree | null
}

/** Returns the code position in an X++ or AxClass document. Returns null on markup and in other documents. */
export function codePositionAt(
  parsed: ParsedDocuments,
  document: OpenDocument,
  { line, character }: Position,
): CodePosition | null {
  const tree = parsed.treeFor(document)
  if (tree) return { tree, offset: tree.lines.offsetAt(line, character), header: null }
  const virtual = parsed.virtualDocumentFor(document)
  const found = virtual?.mapPositionToVirtual(line, character)
  if (!virtual || !found) return null
  const { parsed: region, position } = found
  return {
    tree: region.tree,
    offset: region.tree.lines.offsetAt(position.line, position.character),
    header: virtual.regions.find((other) => other.region.kind === 'declaration')?.tree ?? null,
  }
}

/**
 * Returns the code position in the source of any element file, such as a table or a form, or null on markup.
 * Parses only the region at the position and the class declaration, since a form can have thousands of methods.
 */
export function codePositionInElement(
  parser: XppParser,
  xml: string,
  { line, character }: Position,
): CodePosition | null {
  const regions = extractXppRegions(xml).map((region) => ({ region }))
  const match = regionAtPosition(new LineStarts(xml), regions, line, character)
  if (!match) return null
  const { text, rowOffset } = virtualSource(match.found.region)
  const tree = parser.parse(text)
  // Forms and queries store their class declaration as the first method.
  const header = parser.parse(regions[0]!.region.text)
  return {
    tree,
    offset: tree.lines.offsetAt(match.position.line + rowOffset, match.position.character),
    header,
  }
}

/** For `receiver.prefix` ending at the offset, returns both parts; otherwise null. */
export function receiverBeforeDot(
  source: string,
  offset: number,
): { receiver: string; prefix: string } | null {
  const start = wordStart(source, offset)
  if (source[start - 1] !== '.' || source[start - 2] === '.') return null
  const receiver = source.slice(wordStart(source, start - 1), start - 1)
  return receiver === '' || /^\d/.test(receiver) ? null : { receiver, prefix: source.slice(start, offset) }
}

/** The type whose member is named at the offset, as in `CustTable::find`, `custTable.find` and `this.find`. */
export function ownerTypeAt({ tree, offset, header }: CodePosition): string | null {
  const source = tree.text
  const start = wordStart(source, offset)
  if (source.slice(start - 2, start) === '::') return source.slice(wordStart(source, start - 2), start - 2)
  const receiver = receiverBeforeDot(source, offset)?.receiver
  if (receiver === undefined) return null
  if (receiver.toLowerCase() !== 'this') return variableTypeAt({ tree, offset, header }, receiver)
  const [ownClass] = (header ?? tree).root.descendants('class_declaration')
  return ownClass?.field('name')?.text ?? null
}

/** The declared type of a variable, parameter or field; null for a primitive one. */
export function variableTypeAt({ tree, offset, header }: CodePosition, name: string): string | null {
  const declaration = declarationOf(tree, name, offset) ?? (header && declarationOf(header, name, Infinity))
  return declaration?.child('type')?.child('type_identifier')?.text ?? null
}

/**
 * Returns the nearest declaration before the offset: in the same method, otherwise a field, otherwise in another
 * method, because a syntax error may have split the current method in two.
 */
function declarationOf(tree: XppTree, name: string, offset: number): XppNode | null {
  const method = enclosingMethod(tree, offset)
  const wanted = name.toLowerCase()
  let nearest: XppNode | null = null
  let nearestRank = 0
  for (const node of tree.root.descendants('variable_declaration', 'parameter', 'field_declaration')) {
    if (node.startOffset > offset) break
    if (!declaredNames(node).some((declared) => declared.toLowerCase() === wanted)) continue
    const isOwn = method !== null && node.closest('method_declaration')?.index === method.index
    const rank = isOwn ? 2 : node.is('field_declaration') ? 1 : 0
    if (rank < nearestRank) continue
    nearest = node
    nearestRank = rank
  }
  return nearest
}

/** Returns the names declared by a variable declaration, a parameter or a field declaration. */
export function declaredNames(declaration: XppNode): string[] {
  const identifiers = declaration.is('variable_declaration')
    ? declaration
        .childrenOfType('init_declarator')
        .flatMap((declarator) => declarator.child('identifier') ?? [])
    : declaration.childrenOfType('identifier')
  return identifiers.map((identifier) => identifier.text)
}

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
