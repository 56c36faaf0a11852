import { Expressions } from './expressions'
import { isWord, K, precedence, Trait, traits } from './kinds'

/** The data statements that are built into the language, and the queries in them. */
export abstract class Queries extends Expressions {
  /** Ends a statement: its ";". */
  protected abstract end(): void

  protected query(): void {
    this.queries++
    this.source()
    this.joins()
    this.queries--
  }

  protected selectStatement(mark: number): void {
    this.leaf()
    this.query()
    this.end()
    this.close(K.select_statement, mark)
  }

  protected deleteFrom(mark: number): void {
    this.leaf()
    this.query()
    this.end()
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
    if (this.kind === K.macro_name) this.macroUse()
    else if (this.expect(K.select)) this.query()
    this.end()
    this.close(K.insert_recordset_statement, mark)
  }

  protected updateRecordset(mark: number): void {
    this.leaf()
    this.queries++
    this.findOptions()
    this.fieldItem()
    this.findOptions()
    if (this.expect(K.setting)) {
      do this.setItem()
      while (this.accept(K.comma))
    }
    this.clauses()
    this.joins()
    this.queries--
    this.end()
    this.close(K.update_recordset_statement, mark)
  }

  private source(): void {
    this.findOptions()
    const mark = this.open()
    // Either the fields and then "from", or the table variable at once.
    let isList = this.accept(K.star)
    if (!isList) {
      this.fieldItem()
      while (this.accept(K.comma)) {
        isList = true
        this.fieldItem()
      }
    }
    if (isList || (this.kind === K.from && !this.beginsAction())) {
      this.close(K.field_list, mark)
      if (this.expect(K.from)) this.fieldItem()
    }
    this.clauses()
  }

  private joins(): void {
    for (;;) {
      const hasWord = this.kind === K.exists || this.kind === K.notexists || this.kind === K.outer
      if (hasWord ? this.next() !== K.join : !this.isClause(K.join)) return
      const mark = this.open()
      if (hasWord) this.leaf()
      this.leaf()
      this.source()
      this.close(K.join_clause, mark)
    }
  }

  private clauses(): void {
    while (this.has(Trait.clause)) {
      const mark = this.open()
      if (this.isClause(K.where)) {
        this.leaf()
        this.expression()
        this.close(K.where_clause, mark)
      } else if (this.isClause(K.order) || this.isClause(K.group)) {
        const kind = this.kind === K.order ? K.order_clause : K.group_clause
        this.leaf()
        this.accept(K.by)
        do this.orderItem()
        while (this.accept(K.comma))
        this.close(kind, mark)
      } else if (this.isClause(K.index)) {
        this.leaf()
        if (isWord(this.next()) || this.next() === K.macro_name) this.accept(K.hint)
        this.name()
        this.close(K.index_clause, mark)
      } else if (this.kind === K.macro_name) {
        // "#Where && vehicle.Rate > 0": the macro holds the beginning of a condition.
        if (precedence[this.kinds[this.typeEnd(this.pos)]!]) this.expression()
        else this.macroUse()
      } else if (this.has(Trait.findOption) && !this.fresh) {
        this.findOptions()
        if (this.has(Trait.findOption)) this.leaf()
      } else {
        return
      }
    }
  }

  /** Whether the word begins a clause here; it could also be a variable that begins the next statement. */
  private isClause(word: K): boolean {
    return this.kind === word && this.next() !== K.semicolon && !this.beginsAction()
  }

  /** Whether a name begins a statement here, such as `order.insert()`, `from = 1` or `index++`. */
  private beginsAction(): boolean {
    const next = this.next()
    if (next === K.bracket_open) return this.kind !== K.where
    return (traits[next]! & Trait.assignment) !== 0 || behindVariable.has(next)
  }

  private findOptions(): void {
    while (this.has(Trait.findOption)) {
      const next = this.next()
      // A field may have an option's name: select Reverse from journal.
      if (next === K.from && isWord(this.next(2)) && !(traits[this.next(2)]! & Trait.clause)) return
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
    else if (this.fresh && this.isNextStatement()) this.missing(K.identifier)
    else this.fieldPath()
  }

  private isNextStatement(): boolean {
    if (this.has(Trait.name)) return this.beginsStatement()
    return isWord(this.kind) && !behindField.has(this.next())
  }

  private fieldPath(): void {
    const mark = this.open()
    this.name()
    for (;;) {
      if (this.kind === K.dot && (isWord(this.next()) || this.next() === K.macro_name)) {
        this.leaf()
        this.name()
      } else if (this.kind === K.bracket_open && !this.fresh) {
        this.list(K.bracket_close, this.expression)
      } else if (this.kind === K.paren_open && !this.fresh) {
        this.list(K.paren_close, this.fieldItem)
      } else {
        break
      }
    }
    if (!this.isSingle(mark)) this.close(K.field_item, mark)
  }

  private orderItem(): void {
    this.fieldItem()
    if ((this.kind === K.asc || this.kind === K.desc) && !this.beginsAction()) this.leaf()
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

const behindField = new Set<K>([K.comma, K.from, K.paren_close])

/** Behind a name these tell that a statement works on a variable, as an assignment does. */
export const behindVariable = new Set<K>([K.dot, K.double_colon, K.plus_plus, K.minus_minus])
