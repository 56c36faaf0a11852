import { guards } from './expressions'
import { Field, isWord, K, precedence, Trait, traits } from './kinds'
import { behindVariable, Queries } from './queries'

/** Statements, and the pieces of declarations that occur in them. */
export abstract class Statements extends Queries {
  protected statement(): void {
    if (this.enter()) {
      this.anyStatement()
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
    while (this.kind !== K.brace_close && this.kind !== closing && this.kind !== K.end_of_file) {
      // A brace is missing above, and here something goes on that is no part of the block.
      if (this.unclosedBraces > 0 && (followsBlock(this.kind) || this.beginsMember())) return
      this.statement()
    }
  }

  /** Ends a statement. A ";" is missed where the last token ended; other text up to it fits nothing. */
  protected end(): void {
    if (this.kind === K.semicolon) {
      this.leaf()
    } else if (this.fresh || endsStatement(this.kind)) {
      this.missing(K.semicolon)
    } else {
      this.skip(() => this.fresh || this.kind === K.semicolon || endsStatement(this.kind))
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
    if (this.kind !== K.bracket_open || this.fresh) return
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

  /** Whether a class member begins with the next token, going by what no statement can begin with. */
  protected beginsMember(): boolean {
    let at = this.pos
    while (this.kinds[at] === K.bracket_open && this.partners[at]) at = this.partners[at]! + 1
    return (traits[this.kinds[at]!]! & Trait.memberOnly) !== 0 && isWord(this.kinds[at + 1]!)
  }

  /** Whether the next tokens declare a variable or, with a body behind the parameters, a function. */
  protected declares(): false | 'variable' | 'function' {
    const { kinds, freshLines, pos } = this
    const name = this.typeEnd(pos)
    if (name === 0 || !(traits[kinds[name]!]! & Trait.name)) return false
    const after = kinds[name + 1]!
    if (after === K.paren_open) {
      const close = this.partners[name + 1]!
      const isGuard = freshLines[name] && guards.has(kinds[name]!)
      return close > 0 && kinds[close + 1] === K.brace_open && !isGuard ? 'function' : false
    }
    // A name left alone on its line is no type for the next line's first word, unless that stands deeper or would
    // be no statement by itself.
    const isBareName = after === K.comma || (after === K.semicolon && kinds[name] === K.identifier)
    const isUnfinished = freshLines[name] && !this.has(Trait.primitive) && !isBareName
    if (isUnfinished && this.indentAt(name) <= this.indentAt(pos)) return false
    if (after === K.semicolon || after === K.equals || after === K.comma || after === K.bracket_open) {
      return 'variable'
    }
    if (behindVariable.has(after) || traits[after]! & Trait.assignment) return false
    // Here something is missing: the ";", or a good deal in "stray int x".
    return traits[kinds[name]!]! & Trait.primitive && !freshLines[name + 1] ? false : 'variable'
  }

  private anyStatement(): void {
    const mark = this.open()
    this.statementStart = this.pos
    switch (this.kind) {
      case K.identifier:
      case K.this:
      case K.super:
        this.declarationOrAction(mark)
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
        if (this.isAt(K.select)) {
          this.leaf()
          this.query()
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
        this.end()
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
        this.word(K.break_statement, mark)
        break
      case K.continue:
        this.word(K.continue_statement, mark)
        break
      case K.ttsbegin:
      case K.ttscommit:
      case K.ttsabort: {
        // The word is no node of its own: whoever asks what stands there learns of the statement.
        const start = this.starts[this.pos]!
        this.pass()
        this.end()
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
        if (!this.wordStatement(mark)) this.declarationOrAction(mark)
    }
  }

  /** Statements whose first word is a name in other places; false when it is one here. */
  private wordStatement(mark: number): boolean {
    const next = this.next()
    const isAlone = next === K.semicolon || next === K.brace_close || this.freshLines[this.pos + 1] === 1
    switch (this.kind) {
      case K.retry:
        return isAlone && this.word(K.retry_statement, mark)
      case K.breakpoint:
        return isAlone && this.word(K.breakpoint_statement, mark)
      case K.pause:
        return isAlone && this.word(K.pause_statement, mark)
      case K.next:
        if (!isWord(next) || this.next(2) === K.paren_open || this.freshLines[this.pos + 1]) return false
        this.leaf()
        this.name()
        this.end()
        this.close(K.next_record_statement, mark)
        return true
      case K.flush:
        if (!isWord(next)) return false
        this.leaf()
        do this.name()
        while (this.accept(K.comma))
        this.end()
        this.close(K.flush_statement, mark)
        return true
      case K.window:
        // The older "window 80, 20 at 1, 1" set the size of what "print" writes into.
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
        this.guarded(this.kind === K.unchecked ? K.unchecked_statement : K.changecompany_statement, mark)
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
    const next = this.next()
    if (next === K.plus_plus || next === K.minus_minus) return false
    if (next !== K.paren_open && next !== K.bracket_open) return (traits[next]! & Trait.operand) !== 0
    const behind = this.kinds[this.partners[this.pos + 1]! + 1]!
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
    this.end()
    this.close(K.print_statement, mark)
  }

  private declarationOrAction(mark: number): void {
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
      this.actionStatement(mark)
    } else {
      // A member in the middle of a method goes as a whole line, other text up to the next word.
      const isMember = this.has(Trait.memberOnly)
      this.skip(() => this.fresh || this.kind === K.semicolon || (!isMember && endsStatement(this.kind)))
      this.accept(K.semicolon)
    }
  }

  private actionStatement(mark: number): void {
    this.action()
    if (this.kind !== K.semicolon && this.lastKind === K.identifier && this.isSingle(mark) && this.error()) {
      // A name by itself is no statement that merely lacks its end.
      this.close(K.ERROR, mark)
      return
    }
    this.end()
    this.close(K.expression_statement, mark)
  }

  private variables(mark: number): void {
    this.variableList()
    this.end()
    this.close(K.variable_declaration, mark)
  }

  private variableList(): void {
    this.type()
    do this.variable()
    while (this.accept(K.comma))
  }

  private variable(): void {
    const mark = this.open()
    // On a line of its own "total = 0" is a name with its value; "total.run()" and "Amount total" are statements.
    const isStatement = this.fresh && !this.freshLines[this.pos + 1] && !followsName.has(this.next())
    if (isStatement) this.missing(K.identifier)
    else this.name()
    this.arraySize()
    if (this.accept(K.equals)) this.expression()
    this.close(K.init_declarator, mark)
  }

  private parameter(): void {
    const mark = this.open()
    if (this.kind === K.macro_name && !isWord(this.kinds[this.typeEnd(this.pos)]!)) {
      this.macroUse()
      return
    }
    this.attributes()
    if (isWord(this.next())) this.accept(K.byref)
    this.type()
    if (this.fresh && this.beginsMember()) this.missing(K.identifier)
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
    if (isWord(this.kind) && this.next() === K.equals) this.action()
    else this.expression()
  }

  /** A macro may hold a whole statement, several, or none; its ";" is optional. */
  private macroStatement(mark: number): void {
    const after = this.typeEnd(this.pos)
    const next = this.kinds[after]!
    const isFresh = this.freshLines[after] === 1
    if (!isFresh && this.declares()) {
      this.declarationOrAction(mark)
    } else if (behindVariable.has(next) || traits[next]! & Trait.assignment || precedence[next]) {
      this.actionStatement(mark)
    } else {
      this.loneMacro(mark)
    }
  }

  protected loneMacro(mark: number): void {
    this.macroUse()
    this.accept(K.semicolon)
    this.close(K.macro_statement, mark)
  }

  /** The statement that another one governs. */
  private body(): void {
    if (withoutStatement.has(this.kind)) this.missing(K.block)
    else this.statement()
  }

  private ifStatement(first: number): void {
    // "else if" goes round in a loop: generated code has chains of hundreds.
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
      // A header that ends with its line, unfinished, takes nothing from the next one.
      if (!this.isAbandoned()) this.forStart()
      if (this.expect(K.semicolon) || !this.isAbandoned()) {
        if (!this.isAt(K.semicolon) && !this.isAt(K.paren_close)) this.expression()
        if (this.expect(K.semicolon) || !this.isAbandoned()) this.actions()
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
    else this.actions()
  }

  /** Variables declared in a header, whose own punctuation ends them. */
  private headerVariables(): void {
    const mark = this.open()
    this.variableList()
    this.close(K.variable_declaration, mark)
  }

  private actions(): void {
    if (!this.has(Trait.operand)) return
    do this.action()
    while (this.accept(K.comma) && this.has(Trait.operand))
  }

  private tryStatement(mark: number): void {
    this.leaf()
    this.body()
    while (this.kind === K.catch) {
      const clause = this.open()
      this.leaf()
      if (this.isAt(K.paren_open)) this.list(K.paren_close, this.caught)
      this.body()
      this.close(K.catch_clause, clause)
    }
    if (this.kind === K.finally) {
      const clause = this.open()
      this.leaf()
      this.body()
      this.close(K.finally_clause, clause)
    }
    this.close(K.try_statement, mark)
  }

  /** An enum value, a variable, a table variable, or a type with the name of a new variable. */
  private caught(): void {
    const name = this.typeEnd(this.pos)
    if (name > 0 && traits[this.kinds[name]!]! & Trait.name) this.headerVariables()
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

  private guarded(kind: K, mark: number): void {
    this.leaf()
    this.parenthesized()
    this.body()
    this.close(kind, mark)
  }

  private jump(kind: K, mark: number): void {
    const word = this.pos
    this.leaf()
    // Behind "if (done) return" the next line stands further left than the word, and no deeper than its line.
    const isNextStatement =
      this.fresh && this.indentAt(this.pos) < this.columnOf(word) && !this.isDeeperThan(word)
    if (!isNextStatement && this.beginsOperand()) this.expression()
    this.end()
    this.close(kind, mark)
  }

  private word(kind: K, mark: number): true {
    this.leaf()
    this.end()
    this.close(kind, mark)
    return true
  }

  /** A statement that is nested too deeply, token by token. */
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

/** What can't belong to the statement before it, even on the same line. */
function endsStatement(kind: K): boolean {
  return isWord(kind) || endings.has(kind)
}

const endings = new Set<K>([K.brace_open, K.brace_close, K.end_of_file, K.plus_plus, K.minus_minus])

/** What may stand behind a name that is being declared. */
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
