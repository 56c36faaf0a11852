import { Expressions } from './expressions'
import { hasTrait, isWord, K, keywords, precedence, Trait } from './kinds'

/** Parses the SQL-like data statements and their queries. */
export abstract class Queries extends Expressions {
  /** Consumes the ";" that ends a statement. */
  protected abstract endStatement(): void

  protected query(): void {
    this.queryDepth++
    this.source()
    this.joins()
    this.queryDepth--
  }

  protected beginsSelect(ahead = 0): boolean {
    const at = this.pos + ahead
    if (this.kindAt(at) !== K.identifier) return this.kindAt(at) === K.select
    // Most statements that begin with a name are calls or assignments, so check what follows first.
    const next = this.kindAt(at + 1)
    const behind = this.kindAt(at + 2)
    if (next === K.star) return behind === K.from && this.resembles(at, K.select)
    if (!hasTrait(next, Trait.name) && !hasTrait(next, Trait.findOption)) return false
    if (followsVariable.has(behind) || hasTrait(behind, Trait.assignment)) return false
    if (behind !== K.paren_open) return this.isMisspelt(K.select, ahead)
    // "sum(Amount) from rental"
    const afterCall = this.kindAt(this.afterBracket(at + 2))
    return (afterCall === K.from || afterCall === K.comma) && this.resembles(at, K.select)
  }

  protected selectStatement(mark: number): void {
    this.clauseWord()
    this.query()
    this.endStatement()
    this.close(K.select_statement, mark)
  }

  protected deleteFrom(mark: number): void {
    this.leaf()
    this.query()
    this.endStatement()
    this.close(K.delete_from_statement, mark)
  }

  protected insertRecordset(mark: number): void {
    this.leaf()
    this.findOptions()
    this.fieldItem()
    if (this.kind === K.paren_open) {
      const fields = this.open()
      this.list(K.paren_close, this.fieldItem)
      this.close(K.field_list, fields)
    }
    const isMisspelt = this.kind === K.identifier && this.resembles(this.pos, K.select)
    if (isMisspelt) this.clauseWord()
    if (this.kind === K.macro_name) this.macroUse()
    else if (isMisspelt || this.expect(K.select)) this.query()
    this.endStatement()
    this.close(K.insert_recordset_statement, mark)
  }

  protected updateRecordset(mark: number): void {
    this.leaf()
    this.queryDepth++
    this.findOptions()
    this.fieldItem()
    this.findOptions()
    const isMisspelt = this.kind === K.identifier && this.resembles(this.pos, K.setting)
    if (isMisspelt) this.clauseWord()
    if (isMisspelt || this.expect(K.setting)) {
      do this.setItem()
      while (this.accept(K.comma))
    }
    this.clauses()
    this.joins()
    this.queryDepth--
    this.endStatement()
    this.close(K.update_recordset_statement, mark)
  }

  private source(): void {
    this.findOptions()
    const mark = this.open()
    // Either a field list, "from" and the table variable, or only the table variable.
    let isList = this.accept(K.star)
    if (!isList) {
      this.fieldItem()
      while (this.accept(K.comma)) {
        isList = true
        this.fieldItem()
      }
    }
    if (isList || this.isMisspelt(K.from) || (this.kind === K.from && !this.beginsVariableUse())) {
      this.close(K.field_list, mark)
      if (this.isMisspelt(K.from) || this.kind === K.from) {
        this.clauseWord()
        this.fieldItem()
      } else {
        this.missing(K.from)
      }
    }
    this.clauses()
  }

  private joins(): void {
    for (;;) {
      const hasWord = joinWords.some((word) => this.kind === word || this.isMisspelt(word))
      const isJoin = this.peek() === K.join || (this.kind !== K.identifier && this.isMisspelt(K.join, 1))
      if (hasWord ? !isJoin : !this.isClause(K.join)) return
      const mark = this.open()
      if (hasWord) this.clauseWord()
      this.clauseWord()
      this.source()
      this.close(K.join_clause, mark)
    }
  }

  private clauses(): void {
    while (this.has(Trait.clause) || clauseWords.some((word) => this.isMisspelt(word))) {
      const mark = this.open()
      if (this.isClause(K.where)) {
        this.clauseWord()
        this.expression()
        this.close(K.where_clause, mark)
      } else if (this.isClause(K.order) || this.isClause(K.group)) {
        const kind = this.isClause(K.order) ? K.order_clause : K.group_clause
        this.clauseWord()
        this.accept(K.by)
        do this.orderItem()
        while (this.accept(K.comma))
        this.close(kind, mark)
      } else if (this.isClause(K.index)) {
        this.leaf()
        if (isWord(this.peek()) || this.peek() === K.macro_name) this.accept(K.hint)
        this.name()
        this.close(K.index_clause, mark)
      } else if (this.kind === K.macro_name) {
        // "#Where && vehicle.Rate > 0": the macro holds the beginning of a condition.
        if (precedence[this.kindAt(this.typeEnd(this.pos))]) this.expression()
        else this.macroUse()
      } else if (this.has(Trait.findOption) && !this.atLineStart) {
        this.findOptions()
        if (this.has(Trait.findOption)) this.leaf()
      } else {
        return
      }
    }
  }

  /** Whether the word begins a clause here; it could also be a variable that begins the next statement. */
  private isClause(word: K): boolean {
    if (this.isMisspelt(word)) return true
    return this.kind === word && this.peek() !== K.semicolon && !this.beginsVariableUse()
  }

  /**
   * Whether a token is the keyword with a typing error. Without this, the rest of the query would be read as other
   * statements, with an error in each. Two words that are not a declaration cannot begin a statement, so valid code
   * is never affected.
   */
  private isMisspelt(word: K, ahead = 0): boolean {
    const at = this.pos + ahead
    if (this.kindAt(at) !== K.identifier) return false
    const next = this.kindAt(at + 1)
    if (next === K.paren_open && this.partnerOf(at + 1)) {
      if (!followsCondition.has(this.kindAt(this.afterBracket(at + 1)))) return false
    } else {
      if (!isWord(next) || precedence[next]) return false
      let end = at + 2
      while (this.kindAt(end) === K.comma && isWord(this.kindAt(end + 1))) end += 2
      if (followsDeclaredName.has(this.kindAt(end))) return false
    }
    return this.resembles(at, word)
  }

  private resembles(token: number, word: K): boolean {
    return isOneEditAway(this.textOf(token).toLowerCase(), keywords[word]!)
  }

  /** Consumes the keyword of a query or clause. A misspelt one is an error. */
  protected clauseWord(): void {
    if (this.kind === K.identifier) this.skip(() => true)
    else this.leaf()
  }

  /** Whether a name begins a statement here, such as `order.insert()`, `from = 1` or `index++`. */
  private beginsVariableUse(): boolean {
    const next = this.peek()
    if (next === K.bracket_open) return this.kind !== K.where
    return hasTrait(next, Trait.assignment) || followsVariable.has(next)
  }

  private findOptions(): void {
    while (this.has(Trait.findOption)) {
      const next = this.peek()
      // A field may have an option's name: select Reverse from journal.
      if (next === K.from && isWord(this.peek(2)) && !hasTrait(this.peek(2), Trait.clause)) return
      const mark = this.open()
      if (this.kind === K.crosscompany && next === K.colon) {
        this.leaf()
        do {
          this.leaf()
          this.operand()
        } while (this.isAt(K.plus))
        this.close(K.find_option, mark)
      } else if (this.kind === K.validtimestate && next === K.paren_open) {
        this.leaf()
        this.arguments()
        this.close(K.find_option, mark)
      } else if (isWord(next) || next === K.star || next === K.macro_name) {
        this.leaf()
      } else {
        return
      }
    }
  }

  /**
   * A table variable, a field, an aggregate of one, or, in the select of an insert_recordset, any variable or
   * literal.
   */
  private fieldItem(): void {
    if (this.kind >= K.integer_literal && this.kind <= K.string_literal) this.leaf()
    else if (this.atLineStart && this.isNextStatement()) this.missing(K.identifier)
    else this.fieldPath()
  }

  private isNextStatement(): boolean {
    if (this.has(Trait.name)) return this.beginsStatement()
    return isWord(this.kind) && !followsField.has(this.peek())
  }

  private fieldPath(): void {
    const mark = this.open()
    this.name()
    for (;;) {
      if (this.kind === K.dot && (isWord(this.peek()) || this.peek() === K.macro_name)) {
        this.leaf()
        this.name()
      } else if (this.kind === K.bracket_open && !this.atLineStart && !this.beginsLoopBody()) {
        this.list(K.bracket_close, this.expression)
      } else if (this.kind === K.paren_open && !this.atLineStart && !this.beginsLoopBody()) {
        this.list(K.paren_close, this.fieldItem)
      } else {
        break
      }
    }
    if (!this.isSingle(mark)) this.close(K.field_item, mark)
  }

  private orderItem(): void {
    this.fieldItem()
    if ((this.kind === K.asc || this.kind === K.desc) && !this.beginsVariableUse()) this.leaf()
  }

  private setItem(): void {
    const mark = this.open()
    this.fieldPath()
    if (this.has(Trait.assignment)) {
      this.leaf()
      this.expression()
    } else if (this.lastKind !== K.macro_use) {
      this.missing(K.equals)
    }
    this.close(K.set_item, mark)
  }
}

const clauseWords = [K.where, K.order, K.group]
const joinWords = [K.exists, K.notexists, K.outer]

/** What follows the name in a declaration of a variable or function. */
const followsDeclaredName = new Set<K>([
  ...[K.semicolon, K.equals, K.comma, K.bracket_open, K.paren_open, K.paren_close],
])

/** What can follow a condition in parentheses, but not a call that is a statement. */
const followsCondition = new Set<K>([
  ...[K.brace_open, K.and_and, K.or_or],
  ...[K.join, K.exists, K.notexists, K.outer, K.order, K.group],
])

/** Whether one letter was left out, added or replaced, or two neighbours were swapped. */
function isOneEditAway(typed: string, word: string): boolean {
  if (Math.abs(typed.length - word.length) > 1) return false
  let start = 0
  while (start < word.length && typed[start] === word[start]) start++
  let end = 0
  while (end < Math.min(typed.length, word.length) - start && typed.at(-1 - end) === word.at(-1 - end)) end++
  const [left, right] = [typed, word].map((text) => text.slice(start, text.length - end))
  return (
    (left!.length < 2 && right!.length < 2) || (left!.length === 2 && left === `${right![1]}${right![0]}`)
  )
}

const followsField = new Set<K>([K.comma, K.from, K.paren_close])

/** After a name, these tokens show that it is used as a variable and not as a query keyword. */
export const followsVariable = new Set<K>([K.dot, K.double_colon, K.plus_plus, K.minus_minus])
