import { Cursor } from './cursor'
import { Field, isWord, K, precedence, Trait, traits } from './kinds'

/** Expressions, and the names and types in them. */
export abstract class Expressions extends Cursor {
  /** How many parentheses and brackets stand around: inside, a new line means nothing. */
  protected enclosed = 0

  /** How many queries stand around: their clauses go on over several lines. */
  protected queries = 0

  /** The first token of the statement or member that is being read. */
  protected statementStart = 0

  /** The innermost bracket around, when nothing closes it; else -1. */
  protected unmatched = -1

  /** What follows the word "select". */
  protected abstract query(): void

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

  /** An assignment or a call, as it stands in a statement or in the header of a loop. */
  protected action(): void {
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
    if (this.kind !== closing && !this.isAbandoned()) {
      let before: number
      do {
        before = this.pos
        item.call(this)
        // A comma may stand behind the last value of a container.
      } while (
        this.separator(opening, before) &&
        !(this.isAt(K.bracket_close) && closing === K.bracket_close)
      )
    }
    this.leaveBracket(outer)
    this.closeBracket(opening, closing)
  }

  /** Closes what the token `opening` began. Text in between that fits nothing becomes an error. */
  protected closeBracket(opening: number, closing: K): void {
    const partner = this.partners[opening]!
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

  /** Reads an opening bracket. `leaveBracket` wants the answer. */
  protected enterBracket(): number {
    const outer = this.unmatched
    this.unmatched = this.partners[this.pos] ? -1 : this.pos
    this.enclosed++
    this.leaf()
    return outer
  }

  protected leaveBracket(outer: number): void {
    this.unmatched = outer
    this.enclosed--
  }

  protected type(): void {
    const mark = this.open()
    if (this.has(Trait.primitive) && this.next() !== K.dot) {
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

  /** A plain name, or one with dots in it as one node. */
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
   * Whether the name at `at` goes on with a dot and another name, or with "+" and a .NET type inside it. A dot at
   * the end of a line is unfinished, unless the next line stands deeper.
   */
  private isQualified(at: number): boolean {
    const { kinds } = this
    if ((kinds[at + 1] !== K.dot && kinds[at + 1] !== K.plus) || !isWord(kinds[at + 2]!)) return false
    return !this.freshLines[at + 2] || this.indentAt(at + 2) > this.indentAt(at)
  }

  protected name(): void {
    if (isWord(this.kind)) this.leafAs(K.identifier)
    else if (this.kind === K.macro_name) this.macroUse()
    else this.missing(K.identifier)
  }

  /** The index of the token behind the type that begins at `at`, or 0 when none does. */
  protected typeEnd(from: number): number {
    const { kinds } = this
    const first = kinds[from]!
    let at = from + 1
    if (first === K.macro_name) return this.isMacroArguments(at) ? (this.partners[at] || at) + 1 : at
    if (!(traits[first]! & Trait.typeName)) return 0
    if (this.hasLength(from)) return at + 1
    while (this.isQualified(at - 1)) at += 2
    if (kinds[at] === K.less) at = this.typeArgumentsEnd(at) || at
    while (this.isRank(at)) at = this.partners[at]! + 1
    return at
  }

  /** Whether the type is a "str" with its greatest length, a number or a macro: `str 20 name`. */
  private hasLength(at: number): boolean {
    const { kinds } = this
    if (kinds[at] !== K.str) return false
    if (kinds[at + 1] !== K.macro_name) return kinds[at + 1] === K.integer_literal
    return isWord(kinds[at + 2]!) && !this.freshLines[at + 2]
  }

  protected macroUse(): void {
    const mark = this.open()
    this.leaf()
    if (this.isMacroArguments(this.pos)) {
      // The arguments are any text at all.
      if (this.partners[this.pos]) {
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
    return this.kinds[at] === K.paren_open && !this.freshLines[at]
  }

  /**
   * Whether the bracket around was left unfinished at the end of its line: nothing closes it, and the next line
   * stands no deeper, as the next statement does.
   */
  protected isAbandoned(): boolean {
    return this.unmatched >= 0 && this.fresh && !this.isDeeperThan(this.unmatched)
  }

  /** Whether the next token's line stands deeper than that of an earlier token. */
  protected isDeeperThan(token: number): boolean {
    return this.indentAt(this.pos) > this.indentAt(token)
  }

  /**
   * Whether the next line can only be a statement of its own, `Type name` or `name.member =`, so that the
   * expression before it was left unfinished.
   */
  protected beginsStatement(): boolean {
    if (this.beginsGuard()) return true
    if (this.kind !== K.identifier && !this.has(Trait.primitive) && this.kind !== K.this) return false
    const after = this.pathEnd()
    if (traits[this.kinds[after]!]! & Trait.assignment) return true
    return this.kinds[after] === K.identifier && !this.freshLines[after]
  }

  /** Whether a statement such as "using (…)" begins here. */
  protected beginsGuard(): boolean {
    return guards.has(this.kind) && this.next() === K.paren_open
  }

  /** The index of the token behind `name.member[1]::value` and the like. */
  private pathEnd(): number {
    const { kinds, partners } = this
    let at = this.pos + 1
    for (;;) {
      if ((kinds[at] === K.dot || kinds[at] === K.double_colon) && isWord(kinds[at + 1]!)) at += 2
      else if (kinds[at] === K.bracket_open && partners[at]) at = partners[at]! + 1
      else return at
    }
  }

  protected beginsOperand(): boolean {
    if (this.has(Trait.operand)) return !(this.fresh && (this.beginsStatement() || this.isAbandoned()))
    // Intrinsic functions take any name: methodStr(DemoList, delete), enumLiteralStr(DemoMode, default).
    return isWord(this.kind) && (this.next() === K.comma || this.next() === K.paren_close)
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

  /** Operators that bind at least as tightly as `level`. */
  private binary(level: number): void {
    const mark = this.open()
    let isMacro = this.kind === K.macro_name
    this.operand()
    while ((isMacro || this.kind === K.macro_name) && this.continuesMacro(isMacro)) {
      isMacro = this.kind === K.macro_name
      this.operand()
      this.close(K.macro_sequence, mark)
    }
    for (let bond = precedence[this.kind]!; bond >= level; bond = precedence[this.kind]!) {
      const takesType = this.kind === K.as || this.kind === K.is
      this.leaf()
      if (takesType) this.type()
      else if (this.beginsOperand()) this.binary(bond + 1)
      else this.missing(K.expression)
      this.close(K.binary_expression, mark)
    }
  }

  /** A macro may hold half an expression, so that an operand stands beside it without an operator. */
  private continuesMacro(behindMacro: boolean): boolean {
    const isOutside = this.fresh && this.enclosed === 0
    if (isOutside && this.queries === 0 && !this.isDeeperThan(this.statementStart)) return false
    if (this.kind === K.macro_name) return true
    if (!behindMacro) return false
    if (this.kind !== K.identifier) return this.kind >= K.integer_literal && this.kind <= K.string_literal
    // On a line of its own behind a query, a name may as well begin the statement that the query governs.
    return !isOutside || precedence[this.kinds[this.pathEnd()]!] !== 0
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
        if (this.next() === K.select) {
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
        if (this.namesOperand()) this.newExpression(mark)
        else this.leafAs(K.identifier)
        break
      case K.next:
        if (this.namesOperand() && this.next(2) === K.paren_open) {
          this.leaf()
          this.name()
          this.tag(Field.name)
          this.arguments()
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

  /** Whether "new" and "next" are followed by the name that they want. */
  private namesOperand(): boolean {
    const name = this.pos + 1
    if (this.freshLines[name] && this.indentAt(name) <= this.indentAt(this.pos)) return false
    return (traits[this.next()]! & Trait.name) !== 0 || this.next() === K.macro_name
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
          if (this.fresh && this.isNextReceiver()) return
          this.tag(Field.function)
          this.arguments()
          this.close(K.call_expression, mark)
          break
        case K.bracket_open:
          // On a new line it takes a container apart.
          if (this.fresh) return
          this.list(K.bracket_close, this.expression)
          this.close(K.index_expression, mark)
          break
        case K.plus_plus:
        case K.minus_minus:
          if (this.fresh || this.lastKind === K.update_expression) return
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
    const isReceiver = this.kinds[this.partners[this.pos]! + 1] === K.dot
    return isReceiver && !this.isDeeperThan(this.statementStart)
  }

  private memberName(): void {
    if (this.fresh && this.isBehindUnfinishedDot()) this.missing(K.identifier)
    else this.name()
  }

  /** "customer." at the end of a line that is still being typed must not take the next line's first word. */
  private isBehindUnfinishedDot(): boolean {
    if (!isWord(this.kind) || this.isAbandoned()) return true
    if (this.isDeeperThan(this.statementStart)) return false
    const isCall = this.enclosed === 0 && this.kinds[this.pathEnd()] === K.paren_open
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
    this.leaf()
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
    if (this.kind !== K.byref || !isWord(this.next())) {
      this.expression()
      return
    }
    const mark = this.open()
    this.leaf()
    this.expression()
    this.close(K.byref_argument, mark)
  }

  /** Whether another item follows, in the list that the token `opening` began, behind the one at `item`. */
  private separator(opening: number, item: number): boolean {
    if (this.accept(K.comma)) return true
    const partner = this.partners[opening]!
    if (partner <= this.pos) return false
    if (this.pos > item && this.beginsOperand()) {
      this.missing(K.comma)
      return true
    }
    this.skip(() => this.pos >= partner || this.kind === K.comma)
    return this.accept(K.comma)
  }

  /** The rest of an expression that is nested too deeply, token by token. */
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

  /** The index behind a `<…>` that holds nothing but types, or 0: then it is "less than". */
  private typeArgumentsEnd(from: number): number {
    const { kinds } = this
    let depth = 0
    for (let at = from; at < from + LONGEST_TYPE; at++) {
      const kind = kinds[at]!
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
    const { kinds } = this
    if (kinds[at] !== K.bracket_open || this.freshLines[at] || !this.partners[at]) return false
    let inside = at + 1
    while (kinds[inside] === K.comma) inside++
    return kinds[inside] === K.bracket_close
  }
}

/** In tokens; a search without end would be slow in a text full of "<". */
const LONGEST_TYPE = 100

/** Words that are statements before a "(", with the statement that they govern behind it, and names elsewhere. */
export const guards = new Set<K>([K.changecompany, K.changesite, K.unchecked, K.using])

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
