import { Cursor } from './cursor'
import { Field, hasTrait, isWord, K, precedence, Trait } from './kinds'

/** Parses expressions, names and types. */
export abstract class Expressions extends Cursor {
  /** The number of enclosing parentheses and square brackets. */
  protected bracketDepth = 0

  /** The number of enclosing queries. */
  protected queryDepth = 0

  /** Whether the query of a "while select" is being parsed. */
  protected isLoopHeader = false

  /** The token index of the last macro use, or -1. */
  protected lastMacro = -1

  /** The first token of the statement or member that is being read. */
  protected statementStart = 0

  /** The token index of the innermost enclosing bracket if it is never closed, otherwise -1. */
  protected unclosedBracket = -1

  /** Parses the query after the keyword "select". */
  protected abstract query(): void
  /** Whether the token begins a query, as "select" or a misspelt one. */
  protected abstract beginsSelect(ahead?: number): boolean
  /** Consumes the keyword of a query or clause. A misspelt one is an error. */
  protected abstract clauseWord(): void

  protected resetNesting(): void {
    this.bracketDepth = 0
    this.queryDepth = 0
    this.isLoopHeader = false
    this.unclosedBracket = -1
  }

  protected expression(): void {
    if (!this.beginsOperand()) {
      this.missing(K.expression)
    } else if (this.enter()) {
      this.conditional()
      this.leave()
    } else {
      this.flatExpression()
    }
  }

  /** Parses an assignment or a call, as used in a statement or a "for" header. */
  protected assignmentOrCall(): void {
    const mark = this.open()
    this.conditional()
    if (this.has(Trait.assignment)) {
      this.leaf()
      this.expression()
      this.close(K.assignment, mark)
    }
  }

  protected arguments(): void {
    const mark = this.open()
    this.list(K.paren_close, this.argument)
    this.close(K.argument_list, mark)
  }

  /** A bracketed list, from its opening token to its closing one. */
  protected list(closing: K, item: () => void): void {
    const opening = this.pos
    const outer = this.enterBracket()
    if (this.kind !== closing && !this.isBracketLeftOpen()) {
      let before: number
      do {
        before = this.pos
        item.call(this)
        // Square brackets allow a trailing comma.
      } while (
        this.separator(opening, before) &&
        !(this.isAt(K.bracket_close) && closing === K.bracket_close)
      )
    }
    this.leaveBracket(outer)
    this.closeBracket(opening, closing)
  }

  /** Consumes the bracket that closes the token `opening`. Unexpected text before it becomes an error. */
  protected closeBracket(opening: number, closing: K): void {
    const partner = this.partnerOf(opening)
    if (this.kind !== closing && partner > this.pos) this.skip(() => this.pos >= partner)
    this.expect(closing)
  }

  protected parenthesized(): void {
    const opening = this.pos
    if (this.kind !== K.paren_open) {
      this.missing(K.paren_open)
      return
    }
    const outer = this.enterBracket()
    this.expression()
    this.leaveBracket(outer)
    this.closeBracket(opening, K.paren_close)
  }

  /** Consumes an opening bracket. Pass the result to `leaveBracket`. */
  protected enterBracket(): number {
    const outer = this.unclosedBracket
    this.unclosedBracket = this.partnerOf(this.pos) ? -1 : this.pos
    this.bracketDepth++
    this.leaf()
    return outer
  }

  protected leaveBracket(outer: number): void {
    this.unclosedBracket = outer
    this.bracketDepth--
  }

  protected type(): void {
    const mark = this.open()
    if (this.has(Trait.primitive) && this.peek() !== K.dot) {
      const hasLength = this.hasLength(this.pos)
      this.leafAs(K.primitive_type)
      if (hasLength) this.operand()
    } else if (this.kind === K.macro_name) {
      this.macroUse()
    } else if (this.has(Trait.name)) {
      this.qualifiedName(K.type_identifier)
    } else {
      this.missing(K.type)
      return
    }
    this.typeArguments()
    while (this.isRank(this.pos)) {
      this.leaf()
      while (this.accept(K.comma));
      this.leaf()
    }
    this.close(K.type, mark)
  }

  /** Parses a simple or dotted name as one node. */
  protected qualifiedName(plain: K, qualified = plain): void {
    if (!this.isQualified(this.pos)) {
      if (isWord(this.kind)) this.leafAs(plain)
      else if (this.kind === K.macro_name) this.macroUse()
      else this.missing(K.identifier)
      return
    }
    const mark = this.open()
    this.leafAs(K.identifier)
    while (this.isQualified(this.pos - 1)) {
      this.leaf()
      this.leafAs(K.identifier)
    }
    this.close(qualified, mark)
  }

  /**
   * Whether the name at `at` continues with "." and another name, or with "+" and a nested .NET type. During
   * recovery, a dot at the end of a line continues only if the next line is indented more.
   */
  private isQualified(at: number): boolean {
    if ((this.kindAt(at + 1) !== K.dot && this.kindAt(at + 1) !== K.plus) || !isWord(this.kindAt(at + 2)))
      return false
    return !this.firstOnLine[at + 2] || this.indentAt(at + 2) > this.indentAt(at)
  }

  protected name(): void {
    if (isWord(this.kind)) this.leafAs(K.identifier)
    else if (this.kind === K.macro_name) this.macroUse()
    else this.missing(K.identifier)
  }

  /** Returns the index of the token after the type that begins at `from`, or 0 if no type begins there. */
  protected typeEnd(from: number): number {
    const first = this.kindAt(from)
    let at = from + 1
    if (first === K.macro_name) return this.isMacroArguments(at) ? (this.partnerOf(at) || at) + 1 : at
    if (!hasTrait(first, Trait.typeName)) return 0
    if (this.hasLength(from)) return at + 1
    while (this.isQualified(at - 1)) at += 2
    if (this.kindAt(at) === K.less) at = this.typeArgumentsEnd(at) || at
    while (this.isRank(at)) at = this.afterBracket(at)
    return at
  }

  /** Whether the type is a "str" with a maximum length, given as a number or a macro: `str 20 name`. */
  private hasLength(at: number): boolean {
    if (this.kindAt(at) !== K.str) return false
    if (this.kindAt(at + 1) !== K.macro_name) return this.kindAt(at + 1) === K.integer_literal
    return isWord(this.kindAt(at + 2)) && !this.firstOnLine[at + 2]
  }

  protected macroUse(): void {
    this.lastMacro = this.pos
    const mark = this.open()
    this.leaf()
    if (this.isMacroArguments(this.pos)) {
      // Macro arguments can be any text.
      if (this.partnerOf(this.pos)) {
        const list = this.open()
        this.skipOne()
        this.close(K.argument_list, list)
      } else {
        this.arguments()
      }
    }
    this.close(K.macro_use, mark)
  }

  private isMacroArguments(at: number): boolean {
    return this.kindAt(at) === K.paren_open && !this.startsLine(at)
  }

  /**
   * Whether the enclosing bracket was left unfinished on the previous line: it is never closed, and this line is
   * not indented more.
   */
  protected isBracketLeftOpen(): boolean {
    return this.unclosedBracket >= 0 && this.atLineStart && !this.isDeeperThan(this.unclosedBracket)
  }

  /** Whether the next token's line is indented more than the line of an earlier token. */
  protected isDeeperThan(token: number): boolean {
    return this.indentAt(this.pos) > this.indentAt(token)
  }

  /** Whether the next tokens can only begin a statement, as `Type name` and `name.member =` do. */
  protected beginsStatement(): boolean {
    if (this.beginsKeywordBlock()) return true
    if (this.kind !== K.identifier && !this.has(Trait.primitive) && this.kind !== K.this) return false
    const after = this.pathEnd()
    if (hasTrait(this.kindAt(after), Trait.assignment)) return true
    return this.kindAt(after) === K.identifier && !this.firstOnLine[after]
  }

  /** Whether a statement such as "using (…)" begins here. */
  protected beginsKeywordBlock(): boolean {
    return blockKeywords.has(this.kind) && this.peek() === K.paren_open
  }

  /** Returns the index of the token after a path such as `name.member[1]::value`. */
  private pathEnd(): number {
    let at = this.pos + 1
    for (;;) {
      if ((this.kindAt(at) === K.dot || this.kindAt(at) === K.double_colon) && isWord(this.kindAt(at + 1)))
        at += 2
      else if (this.kindAt(at) === K.bracket_open && this.partnerOf(at)) at = this.afterBracket(at)
      else return at
    }
  }

  protected beginsOperand(): boolean {
    if (this.has(Trait.operand))
      return !(this.atLineStart && (this.beginsStatement() || this.isBracketLeftOpen()))
    // Intrinsic functions take any name: methodStr(DemoList, delete), enumLiteralStr(DemoMode, default).
    return isWord(this.kind) && (this.peek() === K.comma || this.peek() === K.paren_close)
  }

  private conditional(): void {
    const mark = this.open()
    this.binary(1)
    if (this.kind !== K.question) return
    this.leaf()
    this.expression()
    this.expect(K.colon)
    this.expression()
    this.close(K.conditional_expression, mark)
  }

  /** Parses a binary expression whose operators have a precedence of at least `level`. */
  private binary(level: number): void {
    const mark = this.open()
    let isMacro = this.kind === K.macro_name
    this.operand()
    while ((isMacro || this.kind === K.macro_name) && this.continuesMacro(isMacro)) {
      isMacro = this.kind === K.macro_name
      this.operand()
      this.close(K.macro_sequence, mark)
    }
    for (
      let operatorLevel = precedence[this.kind]!;
      operatorLevel >= level;
      operatorLevel = precedence[this.kind]!
    ) {
      const takesType = this.kind === K.as || this.kind === K.is
      this.leaf()
      if (takesType) this.type()
      else if (this.beginsOperand()) this.binary(operatorLevel + 1)
      else this.missing(K.expression)
      this.close(K.binary_expression, mark)
    }
  }

  /** Whether another operand follows without an operator, which is valid when a macro holds the operator. */
  private continuesMacro(isAfterMacro: boolean): boolean {
    const isOutside = this.startsLine(this.pos) && this.bracketDepth === 0
    if (isOutside && this.queryDepth === 0 && !this.isDeeperThan(this.statementStart)) return false
    if (this.kind === K.macro_name) return true
    if (!isAfterMacro) return false
    if (this.kind !== K.identifier) return this.kind >= K.integer_literal && this.kind <= K.string_literal
    // On a new line after a query, a name could also begin the body of a "while select".
    return !isOutside || precedence[this.kindAt(this.pathEnd())] !== 0
  }

  protected operand(): void {
    const mark = this.open()
    switch (this.kind) {
      case K.identifier:
      case K.integer_literal:
      case K.real_literal:
      case K.date_literal:
      case K.datetime_literal:
      case K.string_literal:
      case K.this:
      case K.super:
        this.leaf()
        break
      case K.true:
      case K.false:
        this.leafAs(K.boolean_literal)
        break
      case K.null:
        this.leafAs(K.null_literal)
        break
      case K.open_string:
        this.leafAs(K.string_text)
        this.missing(K.quote)
        this.close(K.string_literal, mark)
        break
      case K.macro_name:
        this.macroUse()
        break
      case K.bang:
      case K.minus:
      case K.plus:
      case K.tilde:
        this.prefixed(K.unary_expression, mark)
        return
      case K.plus_plus:
      case K.minus_minus:
        this.prefixed(K.update_expression, mark)
        return
      case K.paren_open:
        if (this.beginsSelect(1)) {
          this.selectExpression(mark)
        } else {
          this.parenthesized()
          this.close(K.parenthesized_expression, mark)
        }
        break
      case K.bracket_open:
        this.list(K.bracket_close, this.expression)
        this.close(K.container_literal, mark)
        break
      case K.new:
        if (this.isFollowedByName()) this.newExpression(mark)
        else this.leafAs(K.identifier)
        break
      case K.next:
        if (this.isFollowedByName() && (this.peek(2) === K.paren_open || this.peek(2) === K.macro_name)) {
          this.leaf()
          this.name()
          this.tag(Field.name)
          // A macro may hold the arguments, or have taken them as its own.
          if (this.isAt(K.paren_open)) this.arguments()
          this.close(K.next_expression, mark)
        } else {
          this.leafAs(K.identifier)
        }
        break
      default:
        this.leafAs(K.identifier)
    }
    this.postfix(mark)
  }

  /** Whether "new" or "next" is followed by a name, and so is used as a keyword. */
  private isFollowedByName(): boolean {
    const name = this.pos + 1
    if (this.firstOnLine[name] && this.indentAt(name) <= this.indentAt(this.pos)) return false
    return hasTrait(this.peek(), Trait.name) || this.peek() === K.macro_name
  }

  private postfix(mark: number): void {
    for (;;) {
      switch (this.kind) {
        case K.dot:
          this.leaf()
          if (this.isAt(K.paren_open)) {
            this.parenthesized()
            this.close(K.field_access, mark)
          } else {
            this.memberName()
            this.close(K.member_expression, mark)
          }
          break
        case K.double_colon:
          this.leaf()
          this.memberName()
          this.close(K.static_member_expression, mark)
          break
        case K.paren_open:
          if (this.isCompleteValue()) return
          if ((this.atLineStart && this.isNextReceiver()) || this.beginsLoopBody()) return
          this.tag(Field.function)
          this.arguments()
          this.close(K.call_expression, mark)
          break
        case K.bracket_open:
          // During recovery, "[" on a new line begins a container assignment.
          if (this.atLineStart || this.beginsLoopBody()) return
          if (this.isCompleteValue() && this.kindAt(this.afterBracket(this.pos)) === K.equals) return
          this.list(K.bracket_close, this.expression)
          this.close(K.index_expression, mark)
          break
        case K.plus_plus:
        case K.minus_minus:
          if (this.atLineStart || this.lastKind === K.update_expression || this.beginsLoopBody()) return
          this.leaf()
          this.close(K.update_expression, mark)
          break
        default:
          return
      }
    }
  }

  /** "(sender as FormControl).update()" on a line of its own is the next statement, not a list of arguments. */
  private isNextReceiver(): boolean {
    const isReceiver = this.kindAt(this.afterBracket(this.pos)) === K.dot
    return isReceiver && !this.isDeeperThan(this.statementStart)
  }

  /**
   * Whether the next token starts the body of a "while select" although it could also continue the query:
   * `[a, b] = c`, `++i` or `(a as B).run()`.
   */
  protected beginsLoopBody(): boolean {
    if (!this.isLoopHeader || this.bracketDepth > 0) return false
    const { kind } = this
    if (kind === K.plus_plus || kind === K.minus_minus) return true
    const closer = this.partnerOf(this.pos)
    if (kind === K.bracket_open) return this.kindAt(closer + 1) === K.equals
    return this.kindAt(closer - 2) === K.as && this.kindAt(closer + 1) === K.dot
  }

  /** Whether the last node can be neither called nor assigned to. */
  private isCompleteValue(): boolean {
    const kind = this.lastKind
    const isLiteral = (kind >= K.integer_literal && kind <= K.string_literal) || kind === K.boolean_literal
    return (
      isLiteral || kind === K.call_expression || kind === K.new_expression || kind === K.update_expression
    )
  }

  private memberName(): void {
    if (this.atLineStart && this.isAfterUnfinishedDot()) this.missing(K.identifier)
    else this.name()
  }

  /** Whether the previous line is unfinished, as in "customer.", so that this line is not the member name. */
  private isAfterUnfinishedDot(): boolean {
    if (!isWord(this.kind) || this.isBracketLeftOpen()) return true
    if (this.isDeeperThan(this.statementStart)) return false
    const isCall = this.bracketDepth === 0 && this.kindAt(this.pathEnd()) === K.paren_open
    return isCall || !this.has(Trait.name) || this.beginsStatement()
  }

  private prefixed(kind: K, mark: number): void {
    this.leaf()
    if (!this.beginsOperand()) {
      this.missing(K.expression)
    } else if (this.enter()) {
      this.operand()
      this.leave()
    } else {
      this.flatExpression()
    }
    this.close(kind, mark)
  }

  private selectExpression(mark: number): void {
    const opening = this.pos
    const outer = this.enterBracket()
    this.clauseWord()
    this.query()
    this.leaveBracket(outer)
    this.closeBracket(opening, K.paren_close)
    this.close(K.select_expression, mark)
  }

  private newExpression(mark: number): void {
    this.leaf()
    this.qualifiedName(K.type_identifier)
    this.typeArguments()
    if (this.kind === K.bracket_open) {
      const size = this.open()
      this.list(K.bracket_close, this.expression)
      this.close(K.array_size, size)
    }
    // A macro has taken the parentheses as its own.
    if (this.kind === K.paren_open) this.arguments()
    else if (this.lastKind !== K.macro_use) this.missing(K.paren_open)
    this.close(K.new_expression, mark)
  }

  private argument(): void {
    if (this.kind !== K.byref || !isWord(this.peek())) {
      this.expression()
      return
    }
    const mark = this.open()
    this.leaf()
    this.expression()
    this.close(K.byref_argument, mark)
  }

  /**
   * Consumes the separator after the list item that began at the token `item`. Returns whether another item
   * follows.
   */
  private separator(opening: number, item: number): boolean {
    if (this.accept(K.comma)) return true
    const partner = this.partnerOf(opening)
    if (partner <= this.pos) return false
    if (this.pos > item && this.beginsOperand()) {
      this.missing(K.comma)
      return true
    }
    this.skip(() => this.pos >= partner || this.kind === K.comma)
    return this.accept(K.comma)
  }

  /** Parses an expression beyond the depth limit as a flat list of tokens. */
  private flatExpression(): void {
    do this.skipOne()
    while (!endsExpression.has(this.kind))
  }

  private typeArguments(): void {
    if (this.kind !== K.less) return
    const end = this.typeArgumentsEnd(this.pos)
    if (!end) return
    const mark = this.open()
    while (this.pos < end) this.skipOne()
    this.close(K.type_arguments, mark)
  }

  /** Returns the index after a `<…>` that contains only types, or 0 if the "<" is a comparison. */
  private typeArgumentsEnd(from: number): number {
    let depth = 0
    for (let at = from; at < from + MAX_TYPE_TOKENS; at++) {
      const kind = this.kindAt(at)
      if (kind === K.less) depth++
      else if (kind === K.greater) depth--
      else if (kind === K.shift_right) depth -= 2
      else if (
        !isWord(kind) &&
        kind !== K.dot &&
        kind !== K.comma &&
        !this.isRank(at) &&
        kind !== K.bracket_close
      ) {
        return 0
      }
      if (depth === 0) return at + 1
      if (depth < 0) return 0
    }
    return 0
  }

  /** Whether the brackets at `at` belong to a .NET array type: `[]` or `[,]`. */
  private isRank(at: number): boolean {
    if (this.kindAt(at) !== K.bracket_open || this.firstOnLine[at] || !this.partnerOf(at)) return false
    let inside = at + 1
    while (this.kindAt(inside) === K.comma) inside++
    return this.kindAt(inside) === K.bracket_close
  }
}

/** Limits the lookahead for type arguments, which would be quadratic in a text full of "<". */
const MAX_TYPE_TOKENS = 100

/** Words that begin a statement with a body when "(" follows, and are names elsewhere. */
export const blockKeywords = new Set<K>([K.changecompany, K.changesite, K.unchecked, K.using])

const endsExpression = new Set<K>([
  K.comma,
  K.semicolon,
  K.colon,
  K.paren_close,
  K.bracket_close,
  K.brace_open,
  K.brace_close,
  K.end_of_file,
])
