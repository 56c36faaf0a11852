import type { Position } from '@tarn-forge/common/line-starts'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { OpenDocument, ParsedDocuments } from './parsed-documents'
import { wordStart } from './words'

/** A place in X++ code, whatever document it stands in. */
export interface CodePlace {
  tree: XppTree
  /** In the tree's text. */
  offset: number
  /** The class header, where that is a text of its own: it declares the fields that the methods use. */
  header: XppTree | null
}

/** Null where the document holds no X++: on the markup of an AxClass document, and anywhere in other XML. */
export function codePlaceAt(
  parsed: ParsedDocuments,
  document: OpenDocument,
  { line, character }: Position,
): CodePlace | null {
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

/** The variable before the dot, and the beginning of the member's name behind it; null where there is no such dot. */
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
export function ownerTypeAt({ tree, offset, header }: CodePlace): string | null {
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
export function variableTypeAt({ tree, offset, header }: CodePlace, name: string): string | null {
  const declaration = declarationOf(tree, name, offset) ?? (header && declarationOf(header, name, Infinity))
  return declaration?.child('type')?.child('type_identifier')?.text ?? null
}

/**
 * The nearest declaration before the offset: of the same method, else a field, else whatever another method
 * calls so, since a half-typed text may have cut the method in two.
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

/** The names that a declaration of variables, a parameter or a field declaration brings in. */
export function declaredNames(declaration: XppNode): string[] {
  const holders = declaration.is('variable_declaration')
    ? declaration
        .childrenOfType('init_declarator')
        .flatMap((declarator) => declarator.child('identifier') ?? [])
    : declaration.childrenOfType('identifier')
  return holders.map((identifier) => identifier.text)
}

export function enclosingMethod(tree: XppTree, offset: number): XppNode | null {
  const method = tree.nodeAtOffset(offset).closest('method_declaration')
  if (method) return method
  // While its last brace isn't typed yet, a method goes on behind what the parser could take for it.
  let last: XppNode | null = null
  for (const node of tree.root.descendants('method_declaration')) {
    if (node.endOffset > offset) break
    last = node
  }
  const end = last?.field('body')?.children.at(-1)
  return end && (end.isMissing || end.type !== '}') ? last : null
}
