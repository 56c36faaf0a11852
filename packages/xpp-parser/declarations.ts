import { Field, isWord, K, Trait, traits } from './kinds'
import type { Condition } from './lexer'
import { isMacroText } from './macro-text'
import { followsName, Statements } from './statements'
import type { XppTree } from './tree'

/** Classes and their members, and the text as a whole. */
export class XppParser extends Statements {
  /** The syntax tree of any text. Mistakes become ERROR and missing nodes in it; nothing is ever thrown. */
  parse(text: string): XppTree {
    const tree = this.attempt(text)
    if (tree.errorCount === 0) return tree
    if (isMacroText(this.tokens)) return this.flat(text)
    if (!this.tokens.hasConditions) return tree
    // Under #if and #ifnot there may be two versions of one piece of code, which fit only one at a time. Each
    // version must do without errors of its own.
    const versions = [this.attempt(text, '#ifnot'), this.attempt(text, '#if')]
    const worst = versions.reduce((a, b) => (b.errorCount > a.errorCount ? b : a))
    return worst.errorCount < tree.errorCount ? worst : tree
  }

  private attempt(text: string, leaveOut?: Condition): XppTree {
    this.begin(text, leaveOut)
    this.enclosed = 0
    this.queries = 0
    this.unmatched = -1
    while (this.kind !== K.end_of_file) {
      if (this.kind === K.brace_close || this.kind === K.stray_brace) this.skip(() => true)
      else if (this.kind === K.using && isWord(this.next())) this.usingDirective()
      else if (this.beginsDeclaration()) this.member()
      else this.statement()
    }
    return this.finish(K.source_file)
  }

  /** The tokens of a text that no grammar fits. */
  private flat(text: string): XppTree {
    this.begin(text)
    const mark = this.open()
    while (this.kind !== K.end_of_file) this.skipOne()
    this.close(K.skipped_text, mark)
    return this.finish(K.source_file)
  }

  /** Tells members from statements: at the top of a text both may stand. */
  private beginsDeclaration(): boolean {
    const { kinds, partners, pos } = this
    const next = this.next()
    switch (this.kind) {
      case K.bracket_open: {
        const close = partners[pos]!
        return close === 0 || !(traits[kinds[close + 1]!]! & Trait.assignment)
      }
      case K.class:
      case K.interface:
        return true
      case K.enum:
        return isWord(next) && this.next(2) === K.brace_open
    }
    if (this.has(Trait.modifier)) return isWord(next) || this.has(Trait.memberOnly)
    if (next === K.paren_open) {
      return this.has(Trait.name) && !this.beginsGuard() && kinds[partners[pos + 1]! + 1] === K.brace_open
    }
    if (this.declares()) return true
    // A method without a body, as in an interface.
    const name = this.typeEnd(pos)
    if (name === 0 || !isWord(kinds[name]!) || kinds[name + 1] !== K.paren_open || this.freshLines[name])
      return false
    return kinds[partners[name + 1]! + 1] === K.semicolon
  }

  private usingDirective(): void {
    const mark = this.open()
    this.leaf()
    if (this.next() === K.equals) {
      this.name()
      this.leaf()
    }
    this.qualifiedName(K.identifier, K.qualified_name)
    this.end()
    this.close(K.using_directive, mark)
  }

  private member(): void {
    if (this.enter()) {
      this.anyMember()
      this.leave()
    } else {
      this.skipMember()
    }
  }

  private anyMember(): void {
    const mark = this.open()
    const start = this.pos
    this.statementStart = start
    this.attributes()
    this.modifiers()
    if ((this.kind === K.class || this.kind === K.interface) && this.next() !== K.paren_open) {
      this.classDeclaration(mark)
    } else if (this.kind === K.enum && this.next(2) === K.brace_open) {
      this.enumDeclaration(mark)
    } else if (isWord(this.kind) && this.next() === K.paren_open) {
      this.method(mark)
    } else if (this.has(Trait.name) || this.kind === K.macro_name) {
      this.type()
      if (this.fresh ? this.isNextMember(start) : !isWord(this.kind) && this.kind !== K.macro_name) {
        this.missing(K.identifier)
        this.fields(mark)
      } else if (this.next() === K.paren_open) {
        this.method(mark)
      } else {
        this.name()
        this.fields(mark)
      }
    } else if (this.pos > start) {
      // Attributes or modifiers that nothing follows.
      const isNew = this.error()
      this.close(isNew ? K.ERROR : K.skipped_text, mark)
    } else {
      this.skipMember()
    }
  }

  /** Whether the line is no part of the member that the token `start` began, and that has no name yet. */
  private isNextMember(start: number): boolean {
    return !isWord(this.kind) || this.beginsMember() || (isWord(this.next()) && !this.isDeeperThan(start))
  }

  private modifiers(): void {
    let hasAccess = false
    while (this.has(Trait.modifier) && this.next() !== K.paren_open && !this.isModifierName()) {
      const isAccess = this.has(Trait.access)
      // A second one on a new line begins the next member; the line above was left unfinished.
      if (isAccess && hasAccess && this.fresh) return
      hasAccess ||= isAccess
      this.leaf()
    }
  }

  /** Whether a word such as "client" is the type here, as in `Client client;` or `Client[] clients()`. */
  private isModifierName(): boolean {
    return this.has(Trait.typeName) && (this.next() === K.bracket_open || followsName.has(this.next(2)))
  }

  private classDeclaration(mark: number): void {
    const kind = this.kind === K.class ? K.class_declaration : K.interface_declaration
    this.leaf()
    this.name()
    this.tag(Field.name)
    while (this.kind === K.extends || this.kind === K.implements) {
      const isBase = this.kind === K.extends && kind === K.class_declaration
      this.leaf()
      do {
        this.qualifiedName(K.identifier, K.qualified_name)
        if (isBase) this.tag(Field.superclass)
      } while (this.accept(K.comma))
    }
    // A header may be all there is.
    if (this.kind !== K.end_of_file) this.classBody()
    this.close(kind, mark)
  }

  private classBody(): void {
    const mark = this.open()
    const opening = this.pos
    const closing = this.openBody()
    if (closing === undefined) return
    while (this.kind !== K.brace_close && this.kind !== closing && this.kind !== K.end_of_file) {
      if (this.unclosedBraces > 0 && this.beginsOuterClass(opening)) break
      if (this.kind === K.semicolon) this.leaf()
      else if (this.kind === K.stray_brace) this.skip(() => true)
      else if (this.kind === K.using && isWord(this.next())) this.usingDirective()
      else if (this.kind === K.macro_name && !this.isMacroType()) this.loneMacro(this.open())
      else this.member()
    }
    this.closeBody(opening)
    this.close(K.class_body, mark)
  }

  /** Whether a class begins here that stands no deeper than the one that the token `opening` began. */
  private beginsOuterClass(opening: number): boolean {
    let at = this.pos
    while (this.kinds[at] === K.bracket_open && this.partners[at]) at = this.partners[at]! + 1
    while (traits[this.kinds[at]!]! & Trait.modifier) at++
    const isClass = this.kinds[at] === K.class || this.kinds[at] === K.interface
    return isClass && this.fresh && this.indentAt(this.pos) <= this.indentAt(opening)
  }

  /** Whether the macro stands for the type, or the modifiers, of a member. */
  private isMacroType(): boolean {
    const after = this.typeEnd(this.pos)
    return isWord(this.kinds[after]!) && !this.freshLines[after]
  }

  private enumDeclaration(mark: number): void {
    this.leaf()
    this.name()
    this.tag(Field.name)
    const opening = this.pos
    if (this.expect(K.brace_open)) {
      while (isWord(this.kind)) {
        const member = this.open()
        this.name()
        if (this.accept(K.equals)) this.expression()
        this.close(K.enum_member, member)
        if (!this.accept(K.comma) && isWord(this.kind)) this.missing(K.comma)
      }
      if (this.kind !== K.brace_close && this.partners[opening]! > this.pos) {
        this.skip(() => this.kind === K.brace_close)
      }
      this.closeBrace(opening)
    }
    this.close(K.enum_declaration, mark)
  }

  private method(mark: number): void {
    this.name()
    this.tag(Field.name)
    this.parameters()
    if (this.kind === K.brace_open) {
      this.block()
      this.tag(Field.body)
    } else if (!this.accept(K.semicolon)) {
      const body = this.open()
      const opening = this.pos
      const closing = this.openBody()
      if (closing !== undefined) {
        const start = this.starts[this.pos]!
        this.statements(closing)
        this.closeBody(opening)
        this.closeFrom(start, K.block, body)
        this.tag(Field.body)
      }
    }
    this.close(K.method_declaration, mark)
  }

  /**
   * Reads the "{" of a body and answers what closes it. Where the "{" is missing, there is a body only if the
   * text has a "}" left over; otherwise the header was just typed, and what follows is another member.
   */
  private openBody(): K | undefined {
    if (this.accept(K.brace_open)) return K.brace_close
    this.missing(K.brace_open)
    if (this.strayBraces === 0) return undefined
    this.strayBraces--
    return K.stray_brace
  }

  private closeBody(opening: number): void {
    if (this.kind === K.stray_brace) this.leafAs(K.brace_close)
    else this.closeBrace(opening)
  }

  /** The rest of a field, behind its first name. */
  private fields(mark: number): void {
    this.fieldValue()
    while (this.accept(K.comma)) {
      this.name()
      this.fieldValue()
    }
    this.end()
    this.close(K.field_declaration, mark)
  }

  private fieldValue(): void {
    this.arraySize()
    if (this.kind !== K.equals) return
    const mark = this.open()
    this.leaf()
    this.expression()
    this.close(K.initializer, mark)
  }

  /** Text that is no member, up to where the next one may begin. */
  private skipMember(): void {
    let skipped = this.kind
    this.skip(() => {
      const isEnd = skipped === K.semicolon || skipped === K.brace_open
      skipped = this.kind
      return isEnd || this.kind === K.brace_close || this.fresh
    })
  }
}
