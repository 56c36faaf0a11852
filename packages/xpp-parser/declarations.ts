import { Field, hasTrait, isWord, K, Trait } from './kinds'
import type { Variant } from './lexer'
import type { MacroDefinitions } from './macro-definitions'
import { isMacroText } from './macro-text'
import { followsName, NO_RECENT_MACRO, Statements } from './statements'
import type { XppTree } from './tree'

/** No class has more. Without a limit, a look ahead over damaged text takes quadratic time. */
const MAX_MODIFIERS = 5

/** Parses the top level of a text, classes and their members. */
export class XppParser extends Statements {
  /** Parses any text without throwing. Syntax errors become ERROR and missing nodes. */
  parse(text: string, outerMacros?: MacroDefinitions): XppTree {
    this.outerMacros = outerMacros
    const tree = this.parseVariant(text)
    if (tree.errorCount === 0) return tree
    if (isMacroText(this.tokens)) return this.parseAsTokens(text)
    const { hasConditions, hasNestedComments } = this.tokens
    if (hasNestedComments) {
      // What looked like the end of a nested comment may be code after it, such as the string "*/*".
      const flat = this.parseVariant(text, { flatComments: true })
      if (flat.errorCount === 0) return flat
    }
    if (!hasConditions) return tree
    // #if and #ifnot may hold alternative versions of the same code, which only parse one at a time. Parse each
    // version separately and keep the one with more errors, so that both must be valid.
    const versions = [
      this.parseVariant(text, { excluded: '#ifnot' }),
      this.parseVariant(text, { excluded: '#if' }),
    ]
    const worst = versions.reduce((a, b) => (b.errorCount > a.errorCount ? b : a))
    return worst.errorCount < tree.errorCount ? worst : tree
  }

  private parseVariant(text: string, variant?: Variant): XppTree {
    this.begin(text, variant)
    this.resetNesting()
    this.lastMacro = -1
    this.topLevelItems(K.end_of_file)
    return this.finish(K.source_file)
  }

  /** Parses any mix of members and statements, up to the token `closing`. */
  private topLevelItems(closing: K): void {
    let sinceMacro = NO_RECENT_MACRO
    while (this.kind !== closing && this.kind !== K.end_of_file) {
      if (this.kind === K.brace_close || this.kind === K.stray_brace) this.parseWithRecovery(this.strayBrace)
      else if (this.kind === K.using && isWord(this.peek())) this.parseWithRecovery(this.usingDirective)
      else if (this.kind === K.brace_open && this.depth === 0 && this.isExplainedByMacro()) {
        this.bodyAfterMacro()
        sinceMacro = 0
      } else if (this.beginsDeclaration()) this.member()
      else sinceMacro = this.statementOrClause(sinceMacro)
    }
  }

  /** Parses braces whose header is in a macro: they may be a class body or a block. */
  private bodyAfterMacro(): void {
    const mark = this.open()
    const opening = this.pos
    this.leaf()
    this.enter()
    this.topLevelItems(K.brace_close)
    this.leave()
    this.closeBrace(opening)
    this.close(K.class_body, mark)
  }

  /** Builds a tree that is only a flat list of tokens. */
  private parseAsTokens(text: string): XppTree {
    this.begin(text)
    const mark = this.open()
    while (this.kind !== K.end_of_file) this.skipOne()
    this.close(K.skipped_text, mark)
    return this.finish(K.source_file)
  }

  /** Distinguishes members from statements; both are allowed at the top level. */
  private beginsDeclaration(): boolean {
    const { pos } = this
    const next = this.peek()
    switch (this.kind) {
      case K.bracket_open: {
        const close = this.partnerOf(pos)
        return close === 0 || !hasTrait(this.kindAt(close + 1), Trait.assignment)
      }
      case K.class:
      case K.interface:
        return true
      case K.enum:
        return isWord(next) && this.peek(2) === K.brace_open
    }
    if (this.has(Trait.modifier)) return isWord(next) || this.has(Trait.memberOnly)
    if (next === K.paren_open) {
      return (
        this.has(Trait.name) &&
        !this.beginsKeywordBlock() &&
        this.kindAt(this.afterBracket(pos + 1)) === K.brace_open
      )
    }
    if (this.declares()) return true
    // A method without a body, as in an interface.
    const name = this.typeEnd(pos)
    if (name === 0 || !isWord(this.kindAt(name)) || this.kindAt(name + 1) !== K.paren_open) return false
    return this.kindAt(this.afterBracket(name + 1)) === K.semicolon
  }

  private strayBrace(): void {
    this.skip(() => true)
  }

  private macroMember(): void {
    this.standaloneMacro(this.open())
  }

  private usingDirective(): void {
    const mark = this.open()
    this.leaf()
    if (this.peek() === K.equals) {
      this.name()
      this.leaf()
    }
    this.qualifiedName(K.identifier, K.qualified_name)
    this.endStatement()
    this.close(K.using_directive, mark)
  }

  private member(): void {
    if (this.enter()) {
      this.parseWithRecovery(this.anyMember)
      this.leave()
    } else {
      this.parseWithRecovery(this.skipMember)
    }
  }

  private anyMember(): void {
    const mark = this.open()
    const start = this.pos
    this.statementStart = start
    do {
      this.attributes()
      this.modifiers()
    } while (this.macroBeforeHeader())
    if ((this.kind === K.class || this.kind === K.interface) && this.peek() !== K.paren_open) {
      this.classDeclaration(mark)
    } else if (this.kind === K.enum && this.peek(2) === K.brace_open) {
      this.enumDeclaration(mark)
    } else if (isWord(this.kind) && this.peek() === K.paren_open) {
      this.method(mark)
    } else if (this.has(Trait.name) || this.kind === K.macro_name) {
      this.type()
      if (this.atLineStart ? this.isNextMember(start) : !isWord(this.kind) && this.kind !== K.macro_name) {
        this.missing(K.identifier)
        this.fields(mark)
      } else if (this.peek() === K.paren_open) {
        this.method(mark)
      } else {
        this.name()
        this.fields(mark)
      }
    } else if (this.pos > start) {
      // Attributes or modifiers without a declaration.
      const isNew = this.error()
      this.close(isNew ? K.ERROR : K.skipped_text, mark)
    } else {
      this.skipMember()
    }
  }

  /** Parses a macro use between attributes or modifiers and the rest of a header, if there is one. */
  private macroBeforeHeader(): boolean {
    if (this.kind !== K.macro_name) return false
    const after = this.typeEnd(this.pos)
    const kind = this.kindAt(after)
    const following = this.kindAt(after + 1)
    // In `#Type name` before another declaration, the macro is the type and the ";" is missing.
    const isUnfinishedField = kind === K.identifier && isWord(following) && isWord(this.kindAt(after + 2))
    const isType =
      isUnfinishedField || (isWord(kind) && (followsName.has(following) || following === K.paren_open))
    if (isType || !(isWord(kind) || kind === K.bracket_open || kind === K.macro_name)) return false
    this.macroUse()
    return true
  }

  /** Whether this line begins a new member instead of naming the one that began at the token `start`. */
  private isNextMember(start: number): boolean {
    return !isWord(this.kind) || this.beginsMember() || (isWord(this.peek()) && !this.isDeeperThan(start))
  }

  private modifiers(): void {
    let hasAccess = false
    while (this.has(Trait.modifier) && this.peek() !== K.paren_open && !this.isModifierName()) {
      const isAccess = this.has(Trait.access)
      // A second access modifier on a new line begins the next member; the previous line is unfinished.
      if (isAccess && hasAccess && this.startsLine(this.pos)) return
      hasAccess ||= isAccess
      this.leaf()
    }
  }

  /** Whether a word such as "client" is the type here, as in `Client client;` or `Client[] clients()`. */
  private isModifierName(): boolean {
    return this.has(Trait.typeName) && (this.peek() === K.bracket_open || followsName.has(this.peek(2)))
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
    while (
      (isWord(this.kind) || this.kind === K.macro_name || this.kind === K.comma) &&
      this.isExplainedByMacro()
    )
      this.skipOne()
    // The text may consist of only the class header.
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
      else if (this.kind === K.stray_brace) this.parseWithRecovery(this.strayBrace)
      else if (this.kind === K.using && isWord(this.peek())) this.parseWithRecovery(this.usingDirective)
      else if (this.kind === K.macro_name && !this.isMacroType()) this.parseWithRecovery(this.macroMember)
      else this.member()
    }
    this.closeBody(opening)
    this.close(K.class_body, mark)
  }

  /** Whether a class begins here that is not indented more than the class whose brace is the token `opening`. */
  private beginsOuterClass(opening: number): boolean {
    let at = this.pos
    while (this.kindAt(at) === K.bracket_open && this.partnerOf(at)) at = this.afterBracket(at)
    for (let count = 0; count < MAX_MODIFIERS && hasTrait(this.kindAt(at), Trait.modifier); count++) at++
    const isClass = this.kindAt(at) === K.class || this.kindAt(at) === K.interface
    return isClass && this.startsLine(this.pos) && this.indentAt(this.pos) <= this.indentAt(opening)
  }

  /** Whether the macro stands for the type, or the modifiers, of a member. */
  private isMacroType(): boolean {
    const after = this.typeEnd(this.pos)
    return isWord(this.kindAt(after)) && !this.startsLine(after)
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
      if (this.kind !== K.brace_close && this.partnerOf(opening) > this.pos) {
        this.skip(() => this.kind === K.brace_close)
      }
      this.closeBrace(opening)
    }
    this.close(K.enum_declaration, mark)
  }

  private method(mark: number): void {
    this.name()
    this.tag(Field.name)
    // A macro in place of the name has taken the parameter list as its arguments.
    if (this.kind === K.paren_open) this.parameters()
    if (this.kind === K.brace_open) {
      this.block()
      this.tag(Field.body)
    } else if (!this.accept(K.semicolon)) {
      const body = this.open()
      const opening = this.pos
      const closing = this.openBody()
      if (closing !== undefined) {
        const start = this.startOf(this.pos)
        this.statements(closing)
        this.closeBody(opening)
        this.closeFrom(start, K.block, body)
        this.tag(Field.body)
      }
    }
    this.close(K.method_declaration, mark)
  }

  /**
   * Consumes the "{" of a body and returns the kind of token that will close it. If the "{" is missing, a body is
   * assumed only when the text has an unmatched "}". Otherwise the header has just been typed, the next member
   * follows, and the result is undefined.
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

  /** Parses the rest of a field declaration, after its first name. */
  private fields(mark: number): void {
    this.fieldValue()
    while (this.accept(K.comma)) {
      this.name()
      this.fieldValue()
    }
    this.endStatement()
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

  /** Skips invalid text up to where the next member could begin. */
  private skipMember(): void {
    let skipped = this.kind
    this.skip(() => {
      const isEnd = skipped === K.semicolon || skipped === K.brace_open
      skipped = this.kind
      return isEnd || this.kind === K.brace_close || this.startsLine(this.pos)
    })
  }
}
