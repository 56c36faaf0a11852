import { LineStarts, type Position } from '@tarn-forge/common/line-starts'
import { Field, type FieldName, isNamed, K, type NodeType, typeNames } from './kinds'

// A node's info is packed into 16 bits: its kind, whether it is missing, and its field name in the parent.
export const KIND_MASK = 0x1ff
export const MISSING = 0x200
export const FIELD_SHIFT = 10

/** Deeper nesting is generated or damaged. Going through all of it for each of its words would take minutes. */
const MAX_DEPTH = 1000

/**
 * The nodes of a tree in pre-order, stored in parallel typed arrays. A 5 MB text has millions of nodes, which would
 * need a gigabyte as objects.
 */
export interface NodeColumns {
  infos: Uint16Array
  starts: Int32Array
  ends: Int32Array
  /** How many nodes the subtree has, the node itself included. */
  sizes: Int32Array
  parents: Int32Array
}

export class XppTree {
  private lineStarts?: LineStarts

  constructor(
    readonly text: string,
    readonly columns: NodeColumns,
    /** How many ERROR and missing nodes there are. */
    readonly errorCount: number,
  ) {}

  get root(): XppNode {
    return new XppNode(this, 0)
  }

  get lines(): LineStarts {
    this.lineStarts ??= new LineStarts(this.text)
    return this.lineStarts
  }

  /** All ERROR and missing nodes, in source order. */
  *errors(): Generator<XppNode, void, void> {
    if (this.errorCount === 0) return
    const { infos } = this.columns
    for (let at = 0; at < infos.length; at++) {
      const info = infos[at]!
      if (info & MISSING || (info & KIND_MASK) === K.ERROR) yield new XppNode(this, at)
    }
  }

  /** Returns the smallest node that contains the character at the offset, or the root at the end of the text. */
  nodeAtOffset(offset: number): XppNode {
    const { starts, ends, parents } = this.columns
    // In pre-order, the starts never decrease. The last node that starts here or before is the smallest one around the
    // offset, unless it has ended.
    let node = 0
    for (let high = starts.length - 1; node < high; ) {
      const middle = (node + high + 1) >> 1
      if (starts[middle]! <= offset) node = middle
      else high = middle - 1
    }
    while (node > 0 && ends[node]! <= offset) node = parents[node]!
    return new XppNode(this, node)
  }

  /** Whether the node at the index is a token of the text. */
  isToken(index: number): boolean {
    const { infos, starts, ends, sizes } = this.columns
    const kind = infos[index]! & KIND_MASK
    return (
      sizes[index] === 1 && ends[index]! > starts[index]! && kind !== K.comment && kind !== K.macro_directive
    )
  }

  nodeAt(line: number, character: number): XppNode {
    return this.nodeAtOffset(this.lines.offsetAt(line, character))
  }
}

/**
 * A lightweight view of one node, created on demand. Compare nodes by `index`, not by identity. Nodes are numbered
 * in pre-order.
 */
export class XppNode {
  constructor(
    readonly tree: XppTree,
    readonly index: number,
  ) {}

  private get info(): number {
    return this.tree.columns.infos[this.index]!
  }

  /** The node type, such as "if_statement". For punctuation and keywords it is their text in lower case. */
  get type(): string {
    return typeNames[this.info & KIND_MASK]!
  }

  is(type: NodeType): boolean {
    return (this.info & KIND_MASK) === K[type]
  }

  /** Whether the grammar expected this node and the text lacks it. It has no width. */
  get isMissing(): boolean {
    return (this.info & MISSING) !== 0
  }

  get text(): string {
    return this.tree.text.slice(this.startOffset, this.endOffset)
  }

  get startOffset(): number {
    return this.tree.columns.starts[this.index]!
  }

  get endOffset(): number {
    return this.tree.columns.ends[this.index]!
  }

  get start(): Position {
    return this.tree.lines.positionAt(this.startOffset)
  }

  get end(): Position {
    return this.tree.lines.positionAt(this.endOffset)
  }

  get parent(): XppNode | null {
    return this.index === 0 ? null : new XppNode(this.tree, this.tree.columns.parents[this.index]!)
  }

  /** All direct children in source order: punctuation, keywords and comments too. */
  get children(): XppNode[] {
    return this.childrenWhere(() => true)
  }

  /** The direct children without punctuation, keywords, comments and macro directives. */
  get namedChildren(): XppNode[] {
    return this.childrenWhere((info) => isNamed(info & KIND_MASK))
  }

  /** The first direct child of the type. */
  child(type: NodeType): XppNode | null {
    const kind = K[type]
    return this.firstChild((info) => (info & KIND_MASK) === kind)
  }

  childrenOfType(...types: NodeType[]): XppNode[] {
    const wanted = kindFlags(types)
    return this.childrenWhere((info) => wanted[info & KIND_MASK] === 1)
  }

  field(name: FieldName): XppNode | null {
    const field = Field[name]
    return this.firstChild((info) => info >> FIELD_SHIFT === field)
  }

  /** Returns this node or its nearest ancestor of the given type. */
  closest(type: NodeType): XppNode | null {
    const { infos, parents } = this.tree.columns
    for (let at = this.index, depth = 0; at >= 0 && depth < MAX_DEPTH; at = parents[at]!, depth++) {
      if ((infos[at]! & KIND_MASK) === K[type]) return new XppNode(this.tree, at)
    }
    return null
  }

  /** The token before this node. Comments, directives and missing tokens are skipped. */
  get previousToken(): XppNode | null {
    for (let at = this.index - 1; at > 0; at--) if (this.tree.isToken(at)) return new XppNode(this.tree, at)
    return null
  }

  /** The token after this one, by the same rules. */
  get nextToken(): XppNode | null {
    const end = this.tree.columns.infos.length
    for (let at = this.index + 1; at < end; at++) if (this.tree.isToken(at)) return new XppNode(this.tree, at)
    return null
  }

  /**
   * Yields this node and its descendants in pre-order, limited to the given types if there are any. It is
   * iterative, so deep nesting cannot overflow the stack, and it allocates nothing for nodes that do not match.
   */
  *descendants(...types: NodeType[]): Generator<XppNode, void, void> {
    const { infos, sizes } = this.tree.columns
    const end = this.index + sizes[this.index]!
    const wanted = kindFlags(types)
    for (
      let at = findNextOfKind(wanted, infos, this.index, end);
      at < end;
      at = findNextOfKind(wanted, infos, at + 1, end)
    ) {
      yield new XppNode(this.tree, at)
    }
  }

  // Nodes are created only for the children that match: a damaged text can have a million of them.
  private childrenWhere(matches: (info: number) => boolean): XppNode[] {
    const { infos, sizes } = this.tree.columns
    const end = this.index + sizes[this.index]!
    const nodes: XppNode[] = []
    for (let at = this.index + 1; at < end; at += sizes[at]!)
      if (matches(infos[at]!)) nodes.push(new XppNode(this.tree, at))
    return nodes
  }

  private firstChild(matches: (info: number) => boolean): XppNode | null {
    const { infos, sizes } = this.tree.columns
    const end = this.index + sizes[this.index]!
    for (let at = this.index + 1; at < end; at += sizes[at]!)
      if (matches(infos[at]!)) return new XppNode(this.tree, at)
    return null
  }
}

/** Returns 1 for each kind that is wanted: those of the types, or all if there are none. */
function kindFlags(types: NodeType[]): Uint8Array {
  const wanted = new Uint8Array(KIND_MASK + 1).fill(types.length === 0 ? 1 : 0)
  for (const type of types) wanted[K[type]] = 1
  return wanted
}

/** This loop is a separate function because it runs at half the speed inside a generator. */
function findNextOfKind(wanted: Uint8Array, infos: Uint16Array, from: number, end: number): number {
  let at = from
  while (at < end && !wanted[infos[at]! & KIND_MASK]) at++
  return at
}
