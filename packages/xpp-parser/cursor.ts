import { LineStarts } from '@tarn-forge/common/line-starts'
import { Brackets, columnBetween, indentation, repairBraces } from './brackets'
import { type Field, isWord, K, Trait, traits } from './kinds'
import { type Condition, type Extra, Tokens, tokenize, widened } from './lexer'
import { FIELD_SHIFT, KIND_MASK, MISSING, type NodeColumns, XppTree } from './tree'

/** Nesting beyond this is read without structure: no real code has it, and the call stack has an end. */
const MAX_DEPTH = 200

/** A text with more braces out of place is no code that someone is writing. */
const MAX_REPAIRS = 100

/** Scratch columns larger than this are given back after the parse. */
const KEPT_NODES = 1 << 20

/**
 * Reads tokens and writes nodes. The grammar on top of it calls `open` where a node begins, `leaf` for each
 * token, and `close` where the node ends; a node thus takes in everything written since its `open`, and an
 * operator that comes after its left side still gets a node around both.
 *
 * Nodes are written children first. `finish` turns them round, into the order that a tree is read in.
 */
export class Cursor {
  protected text = ''
  protected tokens = new Tokens()
  /** The index of the next token, and its kind. */
  protected pos = 0
  protected kind = K.end_of_file
  protected kinds!: Uint8Array
  protected starts!: Int32Array
  protected ends!: Int32Array
  protected freshLines!: Uint8Array
  protected partners!: Int32Array
  /** How many "}" close nothing: a "{" is missing somewhere. */
  protected strayBraces = 0
  /** How many "{" still wait for a "}" that the text lacks, at a place that indentation didn't tell. */
  protected unclosedBraces = 0
  protected depth = 0
  protected errorCount = 0
  /**
   * The token at which the last error was reported, and the first one on a later line. One mistake gives one
   * error; what else seems wrong on its line is nearly always a consequence.
   */
  private errorPos = -1
  private errorEnd = -1

  private brackets = new Brackets()
  private lines?: LineStarts
  private nextExtra = 0
  private nextExtraStart = 0

  private count = 0
  private capacity = 0
  private infos = new Uint16Array(0)
  private nodeStarts = new Int32Array(0)
  private nodeEnds = new Int32Array(0)
  private sizes = new Int32Array(0)

  protected begin(text: string, leaveOut?: Condition): void {
    const { tokens, brackets } = this
    this.text = text
    this.lines = undefined
    tokenize(text, tokens, leaveOut)
    brackets.match(tokens)
    this.strayBraces = brackets.unopened
    const unmatched = brackets.unclosed + brackets.unopened
    if (unmatched > 0 && unmatched <= MAX_REPAIRS) {
      repairBraces(tokens, this.lineStarts, text, brackets)
      brackets.match(tokens)
    }
    this.unclosedBraces = brackets.unclosed
    this.kinds = tokens.kinds
    this.starts = tokens.starts
    this.ends = tokens.ends
    this.freshLines = tokens.freshLines
    this.partners = brackets.partners
    this.pos = 0
    this.kind = this.kinds[0]!
    this.depth = 0
    this.errorCount = 0
    this.errorPos = -1
    this.errorEnd = -1
    this.count = 0
    this.nextExtra = -1
    this.stepExtra()
  }

  /** Puts everything written under one root and makes the tree. */
  protected finish(root: K): XppTree {
    this.open()
    this.write(root, 0, this.text.length, this.count + 1)
    const columns = this.readingOrder()
    const tree = new XppTree(this.text, columns, this.errorCount)
    this.text = ''
    this.tokens.extras.length = 0
    if (this.capacity > KEPT_NODES) {
      this.resizeNodes(0)
      this.tokens = new Tokens()
      this.brackets = new Brackets()
    }
    return tree
  }

  // Reading

  protected next(ahead = 1): K {
    return this.kinds[this.pos + ahead]!
  }

  /** Asks anew where the compiler still believes in the kind of an earlier token. */
  protected isAt(kind: K): boolean {
    return this.kind === kind
  }

  protected has(trait: Trait): boolean {
    return (traits[this.kind]! & trait) !== 0
  }

  /** Whether the next token is the first on its line. */
  protected get fresh(): boolean {
    return this.freshLines[this.pos] === 1
  }

  /** The column at which the line of a token begins. */
  protected indentAt(token: number): number {
    return indentation(this.text, this.lineStarts, this.starts[token]!)
  }

  protected columnOf(token: number): number {
    const start = this.starts[token]!
    return columnBetween(this.text, this.lineStarts.startOf(this.lineStarts.lineAt(start)), start)
  }

  /** Enters one level of nesting, unless there are too many; `leave` goes back. */
  protected enter(): boolean {
    if (this.depth >= MAX_DEPTH) return false
    this.depth++
    return true
  }

  protected leave(): void {
    this.depth--
  }

  // Writing

  /** Begins a node at the next token and answers the mark that `close` wants. */
  protected open(): number {
    if (this.nextExtraStart < this.starts[this.pos]!) this.writeExtras()
    return this.count
  }

  /** Writes the next token as it is, and goes on. */
  protected leaf(): void {
    this.leafAs(this.kind)
  }

  protected leafAs(kind: K): void {
    const { pos } = this
    const start = this.starts[pos]!
    if (this.nextExtraStart < start) this.writeExtras()
    this.write(kind, start, this.ends[pos]!, 1)
    this.kind = this.kinds[pos + 1]!
    this.pos = pos + 1
  }

  /** Passes the next token without a node of its own: only the node around it has its text. */
  protected pass(): void {
    this.kind = this.kinds[++this.pos]!
  }

  /** Ends a node that holds everything written since `mark`. */
  protected close(kind: K, mark: number): void {
    const { count } = this
    if (mark === count) this.write(kind, this.gap, this.gap, 1)
    else this.write(kind, this.nodeStarts[mark]!, this.nodeEnds[count - 1]!, count - mark + 1)
  }

  /** As `close`, for a node that may begin with a passed token: `start` is where that one stands. */
  protected closeFrom(start: number, kind: K, mark: number): void {
    const from = mark < this.count ? Math.min(start, this.nodeStarts[mark]!) : start
    this.write(kind, from, this.gap, this.count - mark + 1)
  }

  /** Names the last node that was written, in the node that will hold it. */
  protected tag(field: Field): void {
    this.infos[this.count - 1]! |= field << FIELD_SHIFT
  }

  protected get lastKind(): K {
    return this.infos[this.count - 1]! & KIND_MASK
  }

  /** Whether everything since `mark` is one single node. */
  protected isSingle(mark: number): boolean {
    return this.sizes[this.count - 1] === this.count - mark
  }

  // Errors

  /**
   * Notes an error before the next token; false when its line has one already. That is the line of the last
   * token, when the next one begins another.
   */
  protected error(token = this.fresh ? this.pos - 1 : this.pos): boolean {
    if (token < this.errorEnd || this.errorPos === this.pos) return false
    this.errorCount++
    this.blame()
    return true
  }

  private blame(): void {
    this.errorPos = this.pos
    this.errorEnd = Math.max(this.pos, this.errorEnd)
    while (!this.freshLines[this.errorEnd]) this.errorEnd++
  }

  /** Writes a node of no width for what should stand after the last token. */
  protected missing(kind: K): void {
    if (this.error()) this.write(kind | MISSING, this.gap, this.gap, 1)
  }

  protected accept(kind: K): boolean {
    if (this.kind !== kind) return false
    this.leaf()
    return true
  }

  protected expect(kind: K): boolean {
    if (this.accept(kind)) return true
    this.missing(kind)
    return false
  }

  /** Closes the block that the token `opening` began. */
  protected closeBrace(opening: number): void {
    const { pos } = this
    if (this.kind === K.brace_close && this.ends[pos]! > this.starts[pos]!) {
      this.leaf()
      return
    }
    // Comments behind the last token's line belong to the block as long as they stand deeper than the braces. One
    // column deeper is where "} // end" lost its brace.
    const inner = this.indentAt(opening) + 1
    const limit = this.kind === K.brace_close ? this.starts[pos + 1]! : this.starts[pos]!
    while (this.nextExtraStart < limit) {
      const isFresh = this.lineStarts.lineAt(this.nextExtraStart) > this.lineStarts.lineAt(this.gap)
      if (isFresh && indentation(this.text, this.lineStarts, this.nextExtraStart) <= inner) break
      this.writeExtra()
    }
    this.missing(K.brace_close)
    if (this.kind !== K.brace_close) {
      if (this.unclosedBraces > 0) this.unclosedBraces--
      return
    }
    this.pass()
    this.blame()
  }

  /**
   * Puts at least one token into an ERROR node, and more until `stop` says so; whole bracket pairs at a time.
   * Behind an error at the same place the tokens are only set apart: they belong to that mistake.
   */
  protected skip(stop: () => boolean): void {
    const mark = this.open()
    const isNew = this.error(this.pos)
    do this.skipOne()
    while (this.kind !== K.end_of_file && !stop())
    this.close(isNew ? K.ERROR : K.skipped_text, mark)
    this.blame()
  }

  /** Writes one token, or a whole pair of brackets with everything inside, without structure. */
  protected skipOne(): void {
    const { kind, pos } = this
    const isOpening = kind === K.paren_open || kind === K.bracket_open || kind === K.brace_open
    const last = (isOpening && this.partners[pos]) || pos
    while (this.pos <= last && this.kind !== K.end_of_file) {
      this.leafAs(isWord(this.kind) && traits[this.kind]! & Trait.name ? K.identifier : this.kind)
    }
  }

  // The inner working

  /** Where the last token ended, or the last comment that was written since. */
  private get gap(): number {
    const token = this.pos > 0 ? this.ends[this.pos - 1]! : 0
    return this.count > 0 ? Math.max(token, this.nodeEnds[this.count - 1]!) : token
  }

  private get lineStarts(): LineStarts {
    this.lines ??= new LineStarts(this.text)
    return this.lines
  }

  /** Comments and directives go before the node that begins with the next token, not into it. */
  private writeExtras(): void {
    const limit = this.starts[this.pos]!
    while (this.nextExtraStart < limit) this.writeExtra()
  }

  private writeExtra(): void {
    const { kind, start, end, missing }: Extra = this.tokens.extras[this.nextExtra]!
    if (missing) {
      this.errorCount++
      this.write(missing | MISSING, end, end, 1)
    }
    this.write(kind, start, end, missing ? 2 : 1)
    this.stepExtra()
  }

  private stepExtra(): void {
    const extra = this.tokens.extras[++this.nextExtra]
    this.nextExtraStart = extra ? extra.start : Number.MAX_SAFE_INTEGER
  }

  private write(info: number, start: number, end: number, size: number): void {
    const at = this.count++
    if (at >= this.capacity) this.resizeNodes(Math.max(4096, at * 2))
    this.infos[at] = info
    this.nodeStarts[at] = start
    this.nodeEnds[at] = end
    this.sizes[at] = size
  }

  private resizeNodes(capacity: number): void {
    const kept = Math.min(capacity, this.capacity)
    this.capacity = capacity
    this.infos = widened(this.infos.subarray(0, kept), new Uint16Array(capacity))
    this.nodeStarts = widened(this.nodeStarts.subarray(0, kept), new Int32Array(capacity))
    this.nodeEnds = widened(this.nodeEnds.subarray(0, kept), new Int32Array(capacity))
    this.sizes = widened(this.sizes.subarray(0, kept), new Int32Array(capacity))
  }

  private readingOrder(): NodeColumns {
    const { count, infos, nodeStarts, nodeEnds, sizes } = this
    const tree: NodeColumns = {
      infos: new Uint16Array(count),
      starts: new Int32Array(count),
      ends: new Int32Array(count),
      sizes: new Int32Array(count),
      parents: new Int32Array(count),
    }
    // From the last node to the first: the root, its last child, that one's last child and so on. `end` is where
    // the next child to the left must end.
    const outer: number[] = []
    let parent = -1
    let end = count
    for (let from = count - 1; from >= 0; from--) {
      while (end === parent + 1 && outer.length > 0) {
        end = outer.pop()!
        parent = outer.pop()!
      }
      const size = sizes[from]!
      const to = end - size
      tree.infos[to] = infos[from]!
      tree.starts[to] = nodeStarts[from]!
      tree.ends[to] = nodeEnds[from]!
      tree.sizes[to] = size
      tree.parents[to] = parent
      end = to
      if (size > 1) {
        outer.push(parent, end)
        parent = to
        end = to + size
      }
    }
    return tree
  }
}
