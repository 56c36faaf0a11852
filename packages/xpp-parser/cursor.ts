import { LineStarts } from '@tarn-forge/common/line-starts'
import { Brackets, columnBetween, indentation, repairBraces } from './brackets'
import { type Field, hasTrait, isWord, K, Trait } from './kinds'
import { copyInto, Tokens, type Trivia, tokenize, type Variant } from './lexer'
import { MacroContext } from './macro-context'
import { definitionsIn, type MacroDefinitions, MacroText } from './macro-definitions'
import { FIELD_SHIFT, KIND_MASK, MISSING, type NodeColumns, XppTree } from './tree'

/** Deeper nesting is parsed as a flat token list, to avoid a stack overflow. Real code never reaches it. */
const MAX_DEPTH = 200

/** A text with more unmatched braces than this is not X++ being edited, so no repair is attempted. */
const MAX_REPAIRS = 100

/**
 * After failed attempts have cost as much as reading this many tokens, the rest is parsed with layout at once. In a
 * damaged text, each statement could otherwise be read to the end of the text before it fails.
 */
const MAX_RETRIED_TOKENS = 250_000
/** What the exception of a failed attempt costs, in tokens. */
const FAILURE_COST = 10

/** Scratch buffers larger than this are released after the parse. */
const MAX_RETAINED_NODES = 1 << 20

/** More than most texts have, so that the buffers of a large text don't have to grow step by step. */
const NODES_PER_TOKEN = 2

/** Aborts the attempt to parse a statement without layout. Allocated once, since a stack trace is expensive. */
const NEEDS_LAYOUT = new Error('the statement does not parse without layout')

/**
 * Reads tokens and writes nodes. The grammar calls `open` where a node begins, `leaf` for each token, and `close`
 * where the node ends. A node contains everything written since its `open`, so a binary expression can wrap a left
 * operand that was already written.
 *
 * Nodes are written in post-order; `finish` converts them to the pre-order that `XppTree` uses.
 */
export abstract class Cursor {
  protected text = ''
  protected tokens = new Tokens()
  /** The index of the next token, and its kind. */
  protected pos = 0
  protected kind = K.end_of_file
  private kinds!: Uint8Array
  private starts!: Int32Array
  private ends!: Int32Array
  /** 1 for the first token on a line while recovering from an error, otherwise all 0. See `parseWithRecovery`. */
  protected firstOnLine!: Uint8Array
  private partners!: Int32Array
  /** The number of unmatched "}". Each one means that a "{" is missing somewhere. */
  protected strayBraces = 0
  /** The number of unclosed "{" whose missing "}" could not be located from the indentation. */
  protected unclosedBraces = 0
  protected depth = 0
  protected errorCount = 0
  /**
   * The token of the last error, and the first token on a later line. Further errors before that line are
   * suppressed, because they are nearly always caused by the first.
   */
  private errorPos = -1
  private errorEnd = -1

  /** Macros that are defined outside the text, in a class declaration or a library. */
  protected outerMacros?: MacroDefinitions

  private noLineBreaks = new Uint8Array(0)
  /** The first tokens of statements that failed to parse without layout. Avoids exponential retries. */
  private readonly failedStatements = new Set<number>()
  /** How many tokens the failed attempts have read. */
  private retriedTokens = 0
  private macroContext?: MacroContext

  private brackets = new Brackets()
  private lines?: LineStarts
  private nextTrivia = 0
  private nextTriviaStart = 0

  private count = 0
  private capacity = 0
  private infos = new Uint16Array(0)
  private nodeStarts = new Int32Array(0)
  private nodeEnds = new Int32Array(0)
  private sizes = new Int32Array(0)

  /** Resets the grammar's state within a statement, which an aborted attempt leaves behind. */
  protected abstract resetNesting(): void

  protected begin(text: string, variant?: Variant): void {
    const { tokens, brackets } = this
    this.text = text
    this.lines = undefined
    tokenize(text, tokens, variant)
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
    if (this.noLineBreaks.length !== tokens.kinds.length)
      this.noLineBreaks = new Uint8Array(tokens.kinds.length)
    this.firstOnLine = this.noLineBreaks
    if (this.failedStatements.size > 0) this.failedStatements.clear()
    this.retriedTokens = 0
    this.macroContext = undefined
    this.partners = brackets.partners
    this.pos = 0
    this.kind = this.kindAt(0)
    this.depth = 0
    this.errorCount = 0
    this.errorPos = -1
    this.errorEnd = -1
    this.count = 0
    const nodes = tokens.count * NODES_PER_TOKEN
    if (nodes > this.capacity) this.resizeNodes(nodes)
    this.nextTrivia = -1
    this.advanceTrivia()
  }

  /** Wraps all written nodes in a root node and builds the tree. */
  protected finish(root: K): XppTree {
    this.open()
    this.write(root, 0, this.text.length, this.count + 1)
    const columns = this.toPreorder()
    const tree = new XppTree(this.text, columns, this.errorCount)
    this.text = ''
    this.tokens.trivia.length = 0
    if (this.capacity > MAX_RETAINED_NODES) {
      this.resizeNodes(0)
      this.tokens = new Tokens()
      this.brackets = new Brackets()
    }
    return tree
  }

  /**
   * Runs `rule`, which parses one statement or member, with line breaks and indentation hidden from it, so that
   * layout cannot make valid code an error. If that fails, parses it again with layout visible, to find where the
   * unfinished statement most likely ends. Nested statements each make this decision for themselves.
   */
  protected parseWithRecovery(rule: () => void): void {
    const { firstOnLine, pos } = this
    const canRetry =
      this.retriedTokens <= MAX_RETRIED_TOKENS &&
      (this.failedStatements.size === 0 || !this.failedStatements.has(pos))
    if (!canRetry || !this.tryWithoutLayout(rule)) {
      if (canRetry) this.failedStatements.add(pos)
      this.firstOnLine = this.tokens.firstOnLine
      this.resetNesting()
      rule.call(this)
    }
    this.firstOnLine = firstOnLine
  }

  /** Returns false, with the cursor rewound, if `rule` meets a syntax error. */
  private tryWithoutLayout(rule: () => void): boolean {
    const { pos, count, depth, nextTrivia, errorCount, errorPos, errorEnd, strayBraces, unclosedBraces } =
      this
    this.firstOnLine = this.noLineBreaks
    try {
      rule.call(this)
      return true
    } catch (error) {
      if (error !== NEEDS_LAYOUT) throw error
      this.retriedTokens += this.pos - pos + FAILURE_COST
      Object.assign(this, { pos, count, depth, errorCount, errorPos, errorEnd, strayBraces, unclosedBraces })
      this.kind = this.kindAt(pos)
      this.nextTrivia = nextTrivia - 1
      this.advanceTrivia()
      return false
    }
  }

  // Reading

  protected peek(ahead = 1): K {
    return this.kindAt(this.pos + ahead)
  }

  protected kindAt(token: number): K {
    return this.kinds[token]!
  }

  /** Returns the offset at which the token begins. */
  protected startOf(token: number): number {
    return this.starts[token]!
  }

  protected textOf(token: number): string {
    return this.text.slice(this.starts[token], this.ends[token])
  }

  /** Returns the index of the token that closes the bracket `opening`, or 0 if there is none. */
  protected partnerOf(opening: number): number {
    return this.partners[opening]!
  }

  /** Returns the index of the token after the bracket pair that begins at the token `opening`. */
  protected afterBracket(opening: number): number {
    return this.partnerOf(opening) + 1
  }

  /** Use instead of `this.kind === kind` where TypeScript still narrows `this.kind` to an earlier token's kind. */
  protected isAt(kind: K): boolean {
    return this.kind === kind
  }

  protected has(trait: Trait): boolean {
    return hasTrait(this.kind, trait)
  }

  /** Whether the next token is the first on its line. Always false while layout is hidden. */
  protected get atLineStart(): boolean {
    return this.firstOnLine[this.pos] === 1
  }

  /** Whether the token is the first on its line, even while layout is hidden. For macros and error recovery. */
  protected startsLine(token: number): boolean {
    return this.tokens.firstOnLine[token] === 1
  }

  /** Returns the indentation of the token's line. */
  protected indentAt(token: number): number {
    return indentation(this.text, this.lineStarts, this.startOf(token))
  }

  protected columnOf(token: number): number {
    const start = this.startOf(token)
    return columnBetween(this.text, this.lineStarts.startOf(this.lineStarts.lineAt(start)), start)
  }

  /** Enters one nesting level, or returns false at the depth limit. Pair with `leave`. */
  protected enter(): boolean {
    if (this.depth >= MAX_DEPTH) return false
    this.depth++
    return true
  }

  protected leave(): void {
    this.depth--
  }

  // Writing

  /** Begins a node at the next token and returns the mark to pass to `close`. */
  protected open(): number {
    if (this.nextTriviaStart < this.startOf(this.pos)) this.writeLeadingTrivia()
    return this.count
  }

  /** Writes the next token as a leaf node and advances. */
  protected leaf(): void {
    this.leafAs(this.kind)
  }

  protected leafAs(kind: K): void {
    const { pos } = this
    const start = this.startOf(pos)
    if (this.nextTriviaStart < start) this.writeLeadingTrivia()
    this.write(kind, start, this.ends[pos]!, 1)
    this.kind = this.kindAt(pos + 1)
    this.pos = pos + 1
  }

  /** Advances without writing a node, so that the token belongs directly to the enclosing node. */
  protected advance(): void {
    this.kind = this.kindAt(++this.pos)
  }

  /** Ends a node that holds everything written since `mark`. */
  protected close(kind: K, mark: number): void {
    const { count } = this
    if (mark === count) this.write(kind, this.lastEnd, this.lastEnd, 1)
    else this.write(kind, this.nodeStarts[mark]!, this.nodeEnds[count - 1]!, count - mark + 1)
  }

  /** Like `close`, for a node that begins at offset `start` with a token skipped by `advance`. */
  protected closeFrom(start: number, kind: K, mark: number): void {
    const from = mark < this.count ? Math.min(start, this.nodeStarts[mark]!) : start
    this.write(kind, from, this.lastEnd, this.count - mark + 1)
  }

  /** Sets the field name that the last written node has in its parent. */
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
   * Records an error before the next token. Returns false if it is suppressed, because a macro could explain it or
   * the line of `token` already has an error. Throws `NEEDS_LAYOUT` while layout is hidden.
   */
  protected error(expected?: K, token = this.startsLine(this.pos) ? this.pos - 1 : this.pos): boolean {
    if (this.isExplainedByMacro(expected)) return false
    // Parsing a block again would not move its missing brace: `repairBraces` has already placed it.
    if (this.firstOnLine === this.noLineBreaks && expected !== K.brace_close) throw NEEDS_LAYOUT
    if (token < this.errorEnd || this.errorPos === this.pos) return false
    this.errorCount++
    this.markErrorLine()
    return true
  }

  protected isExplainedByMacro(expected?: K): boolean {
    if (!this.tokens.hasMacros) return false
    this.macroContext ??= this.createMacroContext()
    return this.macroContext.explainsError(this.pos, expected)
  }

  private createMacroContext(): MacroContext {
    const { trivia } = this.tokens
    const directives = trivia.filter(({ kind }) => kind === K.macro_directive)
    const own = definitionsIn(directives.map(({ start, end }) => this.text.slice(start, end)))
    return new MacroContext(this.tokens, this.partners, (token) => {
      const name = this.textOf(token).slice(1).toLowerCase()
      return own.get(name) ?? this.outerMacros?.get(name) ?? MacroText.unknown
    })
  }

  private markErrorLine(): void {
    this.errorPos = this.pos
    this.errorEnd = Math.max(this.pos, this.errorEnd)
    while (!this.startsLine(this.errorEnd)) this.errorEnd++
  }

  /** Writes a zero-width missing node after the last token. */
  protected missing(kind: K): void {
    if (this.error(kind)) this.write(kind | MISSING, this.lastEnd, this.lastEnd, 1)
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
    if (this.kind === K.brace_close && this.ends[pos]! > this.startOf(pos)) {
      this.leaf()
      return
    }
    // Trailing comments belong to the block while they are indented more than its braces. One extra column does not
    // count: it is what remains when "} // end" loses its brace.
    const inner = this.indentAt(opening) + 1
    const limit = this.kind === K.brace_close ? this.startOf(pos + 1) : this.startOf(pos)
    while (this.nextTriviaStart < limit) {
      const isOnNewLine = this.lineStarts.lineAt(this.nextTriviaStart) > this.lineStarts.lineAt(this.lastEnd)
      if (isOnNewLine && indentation(this.text, this.lineStarts, this.nextTriviaStart) <= inner) break
      this.writeTrivia()
    }
    this.missing(K.brace_close)
    if (this.kind !== K.brace_close) {
      if (this.unclosedBraces > 0) this.unclosedBraces--
      return
    }
    this.advance()
    this.markErrorLine()
  }

  /**
   * Wraps tokens in an ERROR node until `stop` returns true: at least one, and bracket pairs as a whole. If the
   * error is suppressed, the node is `skipped_text` instead.
   */
  protected skip(stop: () => boolean): void {
    const mark = this.open()
    const isMacroCode = this.isExplainedByMacro()
    const isNew = this.error(undefined, this.pos)
    do this.skipOne()
    while (this.kind !== K.end_of_file && !stop())
    this.close(isNew ? K.ERROR : K.skipped_text, mark)
    if (!isMacroCode) this.markErrorLine()
  }

  /** Writes one token, or a bracket pair with its contents, as a flat list of leaves. */
  protected skipOne(): void {
    const { kind, pos } = this
    const isOpening = kind === K.paren_open || kind === K.bracket_open || kind === K.brace_open
    const last = (isOpening && this.partnerOf(pos)) || pos
    while (this.pos <= last && this.kind !== K.end_of_file) {
      this.leafAs(isWord(this.kind) && hasTrait(this.kind, Trait.name) ? K.identifier : this.kind)
    }
  }

  // Internals

  /** The end offset of the last token, or of the last comment written after it. */
  private get lastEnd(): number {
    const token = this.pos > 0 ? this.ends[this.pos - 1]! : 0
    return this.count > 0 ? Math.max(token, this.nodeEnds[this.count - 1]!) : token
  }

  private get lineStarts(): LineStarts {
    this.lines ??= new LineStarts(this.text)
    return this.lines
  }

  /** Writes pending comments and directives, so that they precede the node that begins with the next token. */
  private writeLeadingTrivia(): void {
    const limit = this.startOf(this.pos)
    while (this.nextTriviaStart < limit) this.writeTrivia()
  }

  private writeTrivia(): void {
    const { kind, start, end, missing }: Trivia = this.tokens.trivia[this.nextTrivia]!
    if (missing) {
      this.errorCount++
      this.write(missing | MISSING, end, end, 1)
    }
    this.write(kind, start, end, missing ? 2 : 1)
    this.advanceTrivia()
  }

  private advanceTrivia(): void {
    const item = this.tokens.trivia[++this.nextTrivia]
    this.nextTriviaStart = item ? item.start : Number.MAX_SAFE_INTEGER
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
    this.infos = copyInto(this.infos.subarray(0, kept), new Uint16Array(capacity))
    this.nodeStarts = copyInto(this.nodeStarts.subarray(0, kept), new Int32Array(capacity))
    this.nodeEnds = copyInto(this.nodeEnds.subarray(0, kept), new Int32Array(capacity))
    this.sizes = copyInto(this.sizes.subarray(0, kept), new Int32Array(capacity))
  }

  private toPreorder(): NodeColumns {
    // Local variables, because this loop visits every node of the text.
    const { count, infos, nodeStarts, nodeEnds, sizes } = this
    const treeInfos = new Uint16Array(count)
    const treeStarts = new Int32Array(count)
    const treeEnds = new Int32Array(count)
    const treeSizes = new Int32Array(count)
    const treeParents = new Int32Array(count)
    // Walk backwards: the root, its last child, the last child of that, and so on. `end` is the output index at
    // which the next subtree must end.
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
      treeInfos[to] = infos[from]!
      treeStarts[to] = nodeStarts[from]!
      treeEnds[to] = nodeEnds[from]!
      treeSizes[to] = size
      treeParents[to] = parent
      end = to
      if (size > 1) {
        outer.push(parent, end)
        parent = to
        end = to + size
      }
    }
    return { infos: treeInfos, starts: treeStarts, ends: treeEnds, sizes: treeSizes, parents: treeParents }
  }
}
