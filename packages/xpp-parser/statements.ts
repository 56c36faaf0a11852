import { blockKeywords } from './expressions'
import { Field, hasTrait, isWord, K, precedence, Trait } from './kinds'
import { followsVariable, Queries } from './queries'

/** The rest of a header that a macro began, and its body, can parse as this many separate statements. */
const MAX_STATEMENTS_BEFORE_CLAUSE = 2
export const NO_RECENT_MACRO = MAX_STATEMENTS_BEFORE_CLAUSE + 1

/** Limits the lookahead for a member, which would be quadratic in a text full of brackets. */
const MAX_ATTRIBUTE_LISTS = 100

/** Parses statements, and the parts of declarations that also occur in statements. */
export abstract class Statements extends Queries {
  protected statement(): void {
    if (this.enter()) {
      this.parseWithRecovery(this.anyStatement)
      this.leave()
    } else {
      this.flatStatement()
    }
  }

  protected block(): void {
    const mark = this.open()
    const opening = this.pos
    this.leaf()
    this.statements()
    this.closeBrace(opening)
    this.close(K.block, mark)
  }

  protected statements(closing = K.brace_close): void {
    let sinceMacro = NO_RECENT_MACRO
    while (this.kind !== K.brace_close && this.kind !== closing && this.kind !== K.end_of_file) {
      // An earlier "}" is missing and this token cannot be part of the block, so the block ends here.
      if (this.unclosedBraces > 0 && (followsBlock(this.kind) || this.beginsMember())) return
      sinceMacro = this.statementOrClause(sinceMacro)
    }
  }

  /**
   * Parses the next statement of a block. A macro may hold an "if" or a "try", so "else", "catch" and "finally" are
   * accepted shortly after one. Takes and returns the number of statements since the last macro use.
   */
  protected statementOrClause(sinceMacro: number): number {
    const start = this.pos
    if (sinceMacro <= MAX_STATEMENTS_BEFORE_CLAUSE && followsBlock(this.kind)) {
      this.parseWithRecovery(this.clause)
      return 0
    }
    this.statement()
    return this.lastMacro >= start ? 0 : sinceMacro + 1
  }

  /** Consumes the closing ";". Reports it as missing after the last token, or skips unexpected text before it. */
  protected endStatement(): void {
    if (this.kind === K.semicolon) {
      this.leaf()
    } else if (this.atLineStart || endsStatement(this.kind)) {
      this.missing(K.semicolon)
    } else {
      this.skip(() => this.atLineStart || this.kind === K.semicolon || endsStatement(this.kind))
      this.accept(K.semicolon)
    }
  }

  protected parameters(): void {
    const mark = this.open()
    this.list(K.paren_close, this.parameter)
    this.close(K.parameter_list, mark)
  }

  /** Attributes become direct children of what they decorate. */
  protected attributes(): void {
    while (this.kind === K.bracket_open) this.list(K.bracket_close, this.attribute)
  }

  protected arraySize(): void {
    if (this.kind !== K.bracket_open || this.atLineStart) return
    const mark = this.open()
    const opening = this.pos
    const outer = this.enterBracket()
    while (this.isAt(K.comma) || (!this.isAt(K.bracket_close) && this.beginsOperand())) {
      if (!this.accept(K.comma)) this.expression()
    }
    this.leaveBracket(outer)
    this.closeBracket(opening, K.bracket_close)
    this.close(K.array_size, mark)
  }

  /** Whether a class member begins here, judging by modifiers that cannot begin a statement. */
  protected beginsMember(): boolean {
    let at = this.pos
    for (let lists = 0; lists < MAX_ATTRIBUTE_LISTS && this.isBracketPair(at); lists++)
      at = this.afterBracket(at)
    return hasTrait(this.kindAt(at), Trait.memberOnly) && isWord(this.kindAt(at + 1))
  }

  private isBracketPair(at: number): boolean {
    return this.kindAt(at) === K.bracket_open && this.partnerOf(at) > 0
  }

  /** Returns what the next tokens declare: a variable, a local function, or nothing. */
  protected declares(): false | 'variable' | 'function' {
    const { firstOnLine, pos } = this
    const name = this.typeEnd(pos)
    if (name === 0 || !hasTrait(this.kindAt(name), Trait.name)) return false
    const after = this.kindAt(name + 1)
    if (after === K.paren_open) {
      const close = this.partnerOf(name + 1)
      const isBlockKeyword = this.startsLine(name) && blockKeywords.has(this.kindAt(name))
      return close > 0 && this.kindAt(close + 1) === K.brace_open && !isBlockKeyword ? 'function' : false
    }
    // During recovery, a name alone on its line is the type of the first word of the next line only if that line is
    // indented more or could not be a statement by itself.
    const isBareName = after === K.comma || (after === K.semicolon && this.kindAt(name) === K.identifier)
    const isUnfinished = firstOnLine[name] && !this.has(Trait.primitive) && !isBareName
    if (isUnfinished && this.indentAt(name) <= this.indentAt(pos)) return false
    if (after === K.semicolon || after === K.equals || after === K.comma || after === K.bracket_open) {
      return 'variable'
    }
    if (followsVariable.has(after) || hasTrait(after, Trait.assignment)) return false
    // The text is invalid. Assume a declaration without its ";", except for a stray word as in "stray int x".
    return hasTrait(this.kindAt(name), Trait.primitive) && !firstOnLine[name + 1] ? false : 'variable'
  }

  private anyStatement(): void {
    const mark = this.open()
    this.statementStart = this.pos
    switch (this.kind) {
      case K.identifier:
        if (this.beginsSelect()) this.selectStatement(mark)
        else this.declarationOrExpression(mark)
        break
      case K.this:
      case K.super:
        this.declarationOrExpression(mark)
        break
      case K.brace_open:
        this.block()
        break
      case K.semicolon:
        this.leafAs(K.empty_statement)
        break
      case K.if:
        this.ifStatement(mark)
        break
      case K.return:
        this.jump(K.return_statement, mark)
        break
      case K.throw:
        this.jump(K.throw_statement, mark)
        break
      case K.while:
        this.leaf()
        if (this.beginsSelect()) {
          this.clauseWord()
          this.isLoopHeader = true
          this.query()
          this.isLoopHeader = false
          this.body()
          this.close(K.while_select_statement, mark)
        } else {
          this.parenthesized()
          this.body()
          this.close(K.while_statement, mark)
        }
        break
      case K.for:
        this.forStatement(mark)
        break
      case K.do:
        this.leaf()
        this.body()
        if (this.expect(K.while)) this.parenthesized()
        this.endStatement()
        this.close(K.do_statement, mark)
        break
      case K.switch:
        this.leaf()
        this.parenthesized()
        if (this.isAt(K.brace_open)) this.block()
        else this.missing(K.brace_open)
        this.close(K.switch_statement, mark)
        break
      case K.case:
        this.leaf()
        do this.expression()
        while (this.accept(K.comma))
        this.expect(K.colon)
        this.close(K.case_label, mark)
        break
      case K.default:
        this.leaf()
        this.expect(K.colon)
        this.close(K.default_label, mark)
        break
      case K.break:
        this.keywordStatement(K.break_statement, mark)
        break
      case K.continue:
        this.keywordStatement(K.continue_statement, mark)
        break
      case K.ttsbegin:
      case K.ttscommit:
      case K.ttsabort: {
        // The keyword gets no node of its own, so a hover over it shows the statement.
        const start = this.startOf(this.pos)
        this.advance()
        this.endStatement()
        this.closeFrom(start, K.tts_statement, mark)
        break
      }
      case K.try:
        this.tryStatement(mark)
        break
      case K.select:
        this.selectStatement(mark)
        break
      case K.insert_recordset:
        this.insertRecordset(mark)
        break
      case K.update_recordset:
        this.updateRecordset(mark)
        break
      case K.delete_from:
        this.deleteFrom(mark)
        break
      case K.const:
      case K.readonly:
        this.leaf()
        this.variables(mark)
        break
      case K.macro_name:
        this.macroStatement(mark)
        break
      default:
        if (!this.contextualKeywordStatement(mark)) this.declarationOrExpression(mark)
    }
  }

  /** Parses a statement whose keyword is not reserved. Returns false if the word is used as a name here. */
  private contextualKeywordStatement(mark: number): boolean {
    const next = this.peek()
    const isAlone = next === K.semicolon || next === K.brace_close || this.firstOnLine[this.pos + 1] === 1
    switch (this.kind) {
      case K.retry:
        return isAlone && this.keywordStatement(K.retry_statement, mark)
      case K.breakpoint:
        return isAlone && this.keywordStatement(K.breakpoint_statement, mark)
      case K.pause:
        return isAlone && this.keywordStatement(K.pause_statement, mark)
      case K.next:
        if (!isWord(next) || this.peek(2) === K.paren_open || this.firstOnLine[this.pos + 1]) return false
        this.leaf()
        this.name()
        this.endStatement()
        this.close(K.next_record_statement, mark)
        return true
      case K.flush:
        if (!isWord(next)) return false
        this.leaf()
        do this.name()
        while (this.accept(K.comma))
        this.endStatement()
        this.close(K.flush_statement, mark)
        return true
      case K.window:
        // The legacy statement "window 80, 20 at 1, 1" sets the size of the "print" window.
        if (next !== K.integer_literal) return false
        this.printStatement(mark)
        return true
      case K.print:
        if (!this.printsValue()) return false
        this.printStatement(mark)
        return true
      case K.changecompany:
      case K.changesite:
      case K.unchecked:
        if (next !== K.paren_open) return false
        this.keywordBlock(this.kind === K.unchecked ? K.unchecked_statement : K.changecompany_statement, mark)
        return true
      case K.using:
        if (next !== K.paren_open) return false
        this.usingStatement(mark)
        return true
      default:
        return false
    }
  }

  /** Whether "print" is the statement here; a variable or a method may have that name too. */
  private printsValue(): boolean {
    const next = this.peek()
    if (next === K.plus_plus || next === K.minus_minus) return false
    if (next !== K.paren_open && next !== K.bracket_open) return hasTrait(next, Trait.operand)
    const behind = this.kindAt(this.afterBracket(this.pos + 1))
    return behind === K.comma || behind === K.at || precedence[behind] !== 0
  }

  private printStatement(mark: number): void {
    this.leaf()
    do this.expression()
    while (this.accept(K.comma))
    if (this.accept(K.at)) {
      do this.expression()
      while (this.accept(K.comma))
    }
    this.endStatement()
    this.close(K.print_statement, mark)
  }

  private declarationOrExpression(mark: number): void {
    const declared = this.declares()
    if (declared === 'variable') {
      this.variables(mark)
    } else if (declared === 'function') {
      this.type()
      this.name()
      this.tag(Field.name)
      this.parameters()
      this.block()
      this.tag(Field.body)
      this.close(K.local_function, mark)
    } else if (this.has(Trait.operand)) {
      this.expressionStatement(mark)
    } else {
      // Skip a misplaced member header to the end of its line, and other text up to the next word.
      const isMember = this.has(Trait.memberOnly)
      this.skip(
        () => this.atLineStart || this.kind === K.semicolon || (!isMember && endsStatement(this.kind)),
      )
      this.accept(K.semicolon)
    }
  }

  private expressionStatement(mark: number): void {
    this.assignmentOrCall()
    if (this.kind !== K.semicolon && this.lastKind === K.identifier && this.isSingle(mark) && this.error()) {
      // Report a lone name as a syntax error, not as a statement with a missing ";".
      this.close(K.ERROR, mark)
      return
    }
    this.endStatement()
    this.close(K.expression_statement, mark)
  }

  private variables(mark: number): void {
    this.variableList()
    this.endStatement()
    this.close(K.variable_declaration, mark)
  }

  private variableList(): void {
    this.type()
    do this.variable()
    while (this.accept(K.comma))
  }

  private variable(): void {
    const mark = this.open()
    // At the start of a line, "total = 0" continues the declaration; "total.run()" and "Amount total" do not.
    const isStatement = this.atLineStart && !this.firstOnLine[this.pos + 1] && !followsName.has(this.peek())
    if (isStatement) this.missing(K.identifier)
    else this.name()
    this.arraySize()
    if (this.accept(K.equals)) this.expression()
    this.close(K.init_declarator, mark)
  }

  private parameter(): void {
    const mark = this.open()
    if (this.kind === K.macro_name && !isWord(this.kindAt(this.typeEnd(this.pos)))) {
      this.macroUse()
      return
    }
    this.attributes()
    if (isWord(this.peek())) this.accept(K.byref)
    this.type()
    if (this.atLineStart && this.beginsMember()) this.missing(K.identifier)
    else this.name()
    this.arraySize()
    if (this.accept(K.equals)) this.expression()
    this.close(K.parameter, mark)
  }

  private attribute(): void {
    const mark = this.open()
    this.qualifiedName(K.identifier, K.qualified_name)
    if (this.kind === K.paren_open) {
      const list = this.open()
      this.list(K.paren_close, this.attributeArgument)
      this.close(K.argument_list, list)
    }
    this.close(K.attribute, mark)
  }

  /** A value, or `name = value`. */
  private attributeArgument(): void {
    if (isWord(this.kind) && this.peek() === K.equals) this.assignmentOrCall()
    else this.expression()
  }

  /** A macro may hold a whole statement, several, or none; its ";" is optional. */
  private macroStatement(mark: number): void {
    const after = this.typeEnd(this.pos)
    const next = this.kindAt(after)
    if (!this.startsLine(after) && this.declares()) {
      this.declarationOrExpression(mark)
    } else if (followsVariable.has(next) || hasTrait(next, Trait.assignment) || precedence[next]) {
      this.expressionStatement(mark)
    } else {
      this.standaloneMacro(mark)
    }
  }

  protected standaloneMacro(mark: number): void {
    this.macroUse()
    this.accept(K.semicolon)
    this.close(K.macro_statement, mark)
  }

  /** Parses the body of an "if", a loop or a similar statement. */
  private body(): void {
    if (withoutStatement.has(this.kind)) this.missing(K.block)
    else this.statement()
  }

  private ifStatement(first: number): void {
    // Parse "else if" iteratively: generated code has chains of hundreds.
    const marks = [first]
    for (;;) {
      this.leaf()
      this.parenthesized()
      this.body()
      if (!this.accept(K.else)) break
      if (this.kind !== K.if) {
        this.body()
        break
      }
      marks.push(this.open())
    }
    while (marks.length > 0) this.close(K.if_statement, marks.pop()!)
  }

  private forStatement(mark: number): void {
    this.leaf()
    const opening = this.pos
    if (this.kind === K.paren_open) {
      const outer = this.enterBracket()
      // An unfinished header must not consume the next line.
      if (!this.isBracketLeftOpen()) this.forStart()
      if (this.expect(K.semicolon) || !this.isBracketLeftOpen()) {
        if (!this.isAt(K.semicolon) && !this.isAt(K.paren_close)) this.expression()
        if (this.expect(K.semicolon) || !this.isBracketLeftOpen()) this.assignmentOrCallList()
      }
      this.leaveBracket(outer)
      this.closeBracket(opening, K.paren_close)
    } else {
      this.missing(K.paren_open)
    }
    this.body()
    this.close(K.for_statement, mark)
  }

  private forStart(): void {
    if (this.declares() === 'variable') this.headerVariables()
    else this.assignmentOrCallList()
  }

  /** Parses variables declared in a statement header, without a closing ";". */
  private headerVariables(): void {
    const mark = this.open()
    this.variableList()
    this.close(K.variable_declaration, mark)
  }

  private assignmentOrCallList(): void {
    if (!this.has(Trait.operand)) return
    do this.assignmentOrCall()
    while (this.accept(K.comma) && this.has(Trait.operand))
  }

  private tryStatement(mark: number): void {
    this.leaf()
    this.body()
    while (this.kind === K.catch) this.clause()
    if (this.kind === K.finally) this.clause()
    this.close(K.try_statement, mark)
  }

  /** Parses a "catch" or "finally" with its body, or an "else" whose "if" is in a macro. */
  private clause(): void {
    const mark = this.open()
    const keyword = this.kind
    this.leaf()
    if (keyword === K.catch && this.isAt(K.paren_open)) this.list(K.paren_close, this.catchArgument)
    this.body()
    if (keyword !== K.else) this.close(keyword === K.catch ? K.catch_clause : K.finally_clause, mark)
  }

  /** An enum value, a variable, a table variable, or a type with the name of a new variable. */
  private catchArgument(): void {
    const name = this.typeEnd(this.pos)
    if (name > 0 && hasTrait(this.kindAt(name), Trait.name)) this.headerVariables()
    else this.expression()
  }

  private usingStatement(mark: number): void {
    this.leaf()
    const opening = this.pos
    const outer = this.enterBracket()
    if (this.declares() === 'variable') this.headerVariables()
    else this.expression()
    this.leaveBracket(outer)
    this.closeBracket(opening, K.paren_close)
    this.body()
    this.close(K.using_statement, mark)
  }

  private keywordBlock(kind: K, mark: number): void {
    this.leaf()
    this.parenthesized()
    this.body()
    this.close(kind, mark)
  }

  private jump(kind: K, mark: number): void {
    const word = this.pos
    this.leaf()
    // After "if (done) return", a line that starts left of the keyword and is not indented is a new statement.
    const isNextStatement =
      this.atLineStart && this.indentAt(this.pos) < this.columnOf(word) && !this.isDeeperThan(word)
    if (!isNextStatement && this.beginsOperand()) this.expression()
    this.endStatement()
    this.close(kind, mark)
  }

  private keywordStatement(kind: K, mark: number): true {
    this.leaf()
    this.endStatement()
    this.close(kind, mark)
    return true
  }

  /** Parses a statement beyond the depth limit as a flat list of tokens. */
  private flatStatement(): void {
    const mark = this.open()
    let last: K
    do {
      last = this.kind
      this.skipOne()
    } while (last !== K.semicolon && last !== K.brace_open && !withoutStatement.has(this.kind))
    this.close(K.skipped_text, mark)
  }
}

/** Whether the token cannot continue the previous statement, even on the same line. */
function endsStatement(kind: K): boolean {
  return isWord(kind) || endings.has(kind)
}

const endings = new Set<K>([K.brace_open, K.brace_close, K.end_of_file, K.plus_plus, K.minus_minus])

/** Tokens that can follow a declared name. */
export const followsName = new Set<K>([K.comma, K.semicolon, K.equals, K.bracket_open, K.paren_close])

function followsBlock(kind: K): boolean {
  return kind === K.else || kind === K.catch || kind === K.finally
}

const withoutStatement = new Set<K>([
  K.brace_close,
  K.stray_brace,
  K.end_of_file,
  K.else,
  K.case,
  K.default,
  K.catch,
  K.finally,
])
