// Each edit returns the edited copy of a design, so a refusal never leaves a partial change.
import { escapeAttribute, escapeText } from '../../write-xml'
import {
  lineIndent,
  type NodePath,
  newlineOf,
  nodeAt,
  type ParsedDesign,
  rangeOf,
  replacement,
  type Splice,
  storedText,
  toStoredText,
  withSplice,
} from './design-state'
import { refusal } from './refusal'
import type { RdlNode } from './scan-rdl'

/** A new element. Its text is written only if it has no children. */
export interface ReportItem {
  tag: string
  attributes: ReadonlyMap<string, string>
  children: readonly ReportItem[]
  text?: string
}

/** Returns an element in its stored form for a line with this indentation, which is not included. */
type WriteChild = (indent: string) => string

/**
 * Added to the parent's own indentation, so below an item at one tab, its children start with a
 * tab and two spaces.
 */
const INDENT_STEP = '  '
const OPAQUE = 'is opaque (CDATA/comment/mixed content)'

export function setNodeAttribute(
  { state, parsed }: ParsedDesign,
  path: NodePath,
  name: string,
  value: string,
): ParsedDesign {
  const node = nodeAt(parsed, path)
  if (node.opaque) throw refusal(`<${node.tag}> ${OPAQUE} — attribute edits refused`)
  const { attrs, openEnd, selfClosed } = rangeOf(parsed, node)
  const span = attrs.find((attribute) => attribute.name === name)
  if (span) {
    // valueEnd is the offset of the closing quote. escapeAttribute leaves an apostrophe as it is,
    // which would end a single-quoted value early.
    const isSingleQuoted = state.decoded[span.valueEnd] === "'"
    const rdl = isSingleQuoted ? escapeAttribute(value).replaceAll("'", '&apos;') : escapeAttribute(value)
    return withSplice(state, replacement(state, span.valueStart, span.valueEnd, rdl))
  }
  // An attribute without a quoted value is known by name but has no span. Inserting a second one
  // would have no effect, since the scanner keeps the first occurrence of a name.
  if (node.attributes.has(name))
    throw refusal(`attribute "${name}" has no editable value range on <${node.tag}>`)
  // Steps back over the end of the start tag, two characters if self-closed and one otherwise, so
  // the attribute lands just inside it.
  const at = openEnd - (selfClosed ? '/>' : '>').length
  return withSplice(state, replacement(state, at, at, writeAttribute(name, value)))
}

export function setNodeText({ state, parsed }: ParsedDesign, path: NodePath, text: string): ParsedDesign {
  const node = nodeAt(parsed, path)
  if (node.opaque) throw refusal(`<${node.tag}> ${OPAQUE} — text edits refused`)
  // An element with children has an empty text span just after its start tag, so the text would
  // land before the first child and make the content mixed.
  if (node.children.length > 0) throw refusal(`<${node.tag}> has element children — text edits are leaf-only`)
  const { selfClosed, end, textStart, textEnd } = rangeOf(parsed, node)
  const splice = selfClosed
    ? replacement(state, end - '/>'.length, end, `>${escapeText(text)}</${node.tag}>`)
    : replacement(state, textStart, textEnd, escapeText(text))
  return withSplice(state, splice)
}

export function addReportItem(design: ParsedDesign, parentPath: NodePath, item: ReportItem): ParsedDesign {
  const { state, parsed } = design
  const parent = nodeAt(parsed, parentPath)
  if (parent.opaque) throw refusal(`<${parent.tag}> is opaque — item adds refused`)
  // writeItem gives plain RDL, but a splice holds text as it stands in the report file, where the
  // RDL is itself escaped.
  const write: WriteChild = (indent) =>
    toStoredText(state, writeItem(item, indent, newlineOf(state)), rangeOf(parsed, parent).start)
  return withSplice(state, appendChild(design, parent, parent.children.at(-1), write))
}

export function removeNode(design: ParsedDesign, path: NodePath): ParsedDesign {
  if (path.length === 0) throw refusal('the design root cannot be removed')
  return withSplice(design.state, removal(design, nodeAt(design.parsed, path)))
}

/** `parentPath` and `index` refer to the tree before the move. An index past the last child appends. */
export function moveNode(
  design: ParsedDesign,
  path: NodePath,
  parentPath: NodePath,
  index: number,
): ParsedDesign {
  if (path.length === 0) throw refusal('the design root cannot be moved')
  // Equal paths count too. The new place would otherwise lie inside the range that is removed.
  if (startsWith(parentPath, path)) throw refusal('cannot move a node into itself or its own subtree')
  if (index < 0 || Math.floor(index) !== index)
    throw refusal(`destination index ${index} is not a child position`)
  const node = nodeAt(design.parsed, path)
  const parent = nodeAt(design.parsed, parentPath)
  if (parent.opaque) throw refusal(`<${parent.tag}> is opaque — moves into it refused`)
  // An only child stays put for any index. With itself ruled out as a neighbour, appendChild would
  // take the parent for an empty element.
  if (parent.children.length === 1 && parent.children[0] === node) return design

  const isOther = (child: RdlNode) => child !== node
  // The moved node cannot mark the place, as it is being removed. With children A, B, C, moving A
  // to 2 finds C and gives B, A, C; moving A to 0 skips A, finds B and keeps the order.
  const sibling = parent.children.slice(index).find(isOther)
  const write: WriteChild = (indent) => reindent(design, node, indent)
  const insertion = sibling
    ? insertBefore(design, sibling, write)
    : appendChild(design, parent, parent.children.findLast(isOther), write)
  // Both splices hold offsets into the same unedited text, so they go in together; applying one
  // first could shift the other.
  return withSplice(design.state, removal(design, node), insertion)
}

/** Also removes the node's lines if nothing else is on them. */
function removal({ state: { decoded }, parsed }: ParsedDesign, node: RdlNode): Splice {
  const { start, end } = rangeOf(parsed, node)
  const { lineStart } = lineIndent(decoded, start)
  // Includes the line break. On the last line indexOf gives -1, the sum is 0, and the end of the
  // text is used.
  const lineEnd = decoded.indexOf('\n', end) + 1 || decoded.length
  const ownsLines = isBlank(decoded.slice(lineStart, start)) && isBlank(decoded.slice(end, lineEnd))
  return ownsLines ? { start: lineStart, end: lineEnd, escaped: '' } : { start, end, escaped: '' }
}

function appendChild(
  { state, parsed }: ParsedDesign,
  parent: RdlNode,
  lastChild: RdlNode | undefined,
  write: WriteChild,
): Splice {
  // These offsets belong to the last child if there is one, otherwise to the parent; below the
  // early return they are the parent's.
  const { start, end, selfClosed, textEnd } = rangeOf(parsed, lastChild ?? parent)
  const { indent } = lineIndent(state.decoded, start)
  const newline = toStoredText(state, newlineOf(state), end)
  if (lastChild) return { start: end, end, escaped: newline + indent + write(indent) }

  const childIndent = indent + INDENT_STEP
  const content = newline + childIndent + write(childIndent) + newline + indent
  if (!selfClosed) return { start: textEnd, end: textEnd, escaped: content }
  // The content is already in stored form, so only the new tag parts around it are escaped.
  return {
    start: end - '/>'.length,
    end,
    escaped: escapeText('>') + content + escapeText(`</${parent.tag}>`),
  }
}

function insertBefore({ state, parsed }: ParsedDesign, sibling: RdlNode, write: WriteChild): Splice {
  const { start } = rangeOf(parsed, sibling)
  const { lineStart, indent } = lineIndent(state.decoded, start)
  // If something precedes the sibling on its line, the new element goes directly before it,
  // without a line break. Otherwise it gets its own lines above.
  if (!isBlank(state.decoded.slice(lineStart, start))) return { start, end: start, escaped: write(indent) }
  const escaped = indent + write(indent) + toStoredText(state, newlineOf(state), start)
  return { start: lineStart, end: lineStart, escaped }
}

/** Copies the node from the stored text, so that its character references keep their spelling. */
function reindent(design: ParsedDesign, node: RdlNode, newIndent: string): string {
  const { state, parsed } = design
  const { start, end } = rangeOf(parsed, node)
  const oldIndent = lineIndent(state.decoded, start).indent
  const valueLineStarts = lineStartsInValues(design, node)
  let result = ''
  let copied = start
  for (const lineStart of lineStartsBetween(state.decoded, start, end)) {
    // Lines that do not begin with the old indentation are copied as they are. For a move from two
    // to four spaces, a line with four gets six.
    if (valueLineStarts.has(lineStart) || !state.decoded.startsWith(oldIndent, lineStart)) continue
    result += storedText(state, copied, lineStart) + newIndent
    copied = lineStart + oldIndent.length
  }
  return result + storedText(state, copied, end)
}

/** The indentation inside a multi-line value is part of that value and must survive a move. */
function lineStartsInValues({ state, parsed }: ParsedDesign, root: RdlNode): Set<number> {
  const lineStarts = new Set<number>()
  const pending = [root]
  for (const node of pending) {
    for (const child of node.children) pending.push(child)
    const { textStart, textEnd } = rangeOf(parsed, node)
    // White space alone is layout and may be reindented. This also skips elements with children,
    // whose text span is empty.
    if (isBlank(state.decoded.slice(textStart, textEnd))) continue
    for (const lineStart of lineStartsBetween(state.decoded, textStart, textEnd)) lineStarts.add(lineStart)
  }
  return lineStarts
}

/**
 * Gives the offset after each line break, so the line that holds start is not included.
 */
function lineStartsBetween(text: string, start: number, end: number): number[] {
  return Array.from(text.slice(start, end).matchAll(/\n/g), ({ index }) => start + index + 1)
}

function writeItem({ tag, attributes, children, text }: ReportItem, indent: string, newline: string): string {
  requireName(tag, 'element')
  const head = `<${tag}${Array.from(attributes, ([name, value]) => writeAttribute(name, value)).join('')}`
  if (children.length === 0) return text ? `${head}>${escapeText(text)}</${tag}>` : `${head} />`
  const childIndent = indent + INDENT_STEP
  // The text of an element never includes its own first indentation: for a child it is added here,
  // for the outermost item by the code that places it.
  const lines = children.map((child) => childIndent + writeItem(child, childIndent, newline))
  return [`${head}>`, ...lines, `${indent}</${tag}>`].join(newline)
}

function writeAttribute(name: string, value: string): string {
  requireName(name, 'attribute')
  return ` ${name}="${escapeAttribute(value)}"`
}

/**
 * Names go into the markup unescaped, so one with a bracket, space or quote would change the
 * structure. The pattern admits ASCII names only.
 */
function requireName(name: string, kind: 'element' | 'attribute') {
  if (!/^[A-Za-z_][\w.:-]*$/.test(name)) throw refusal(`"${name}" is not a valid XML ${kind} name`)
}

function startsWith(path: NodePath, prefix: NodePath): boolean {
  return prefix.every((index, level) => path[level] === index)
}

function isBlank(text: string): boolean {
  return /^[ \t\r\n]*$/.test(text)
}
