import { hasTrait, isWord, K, precedence, Trait } from './kinds'
import type { Tokens } from './lexer'
import { MacroText } from './macro-definitions'

/** What is known about the position just before a token, as bit flags. */
enum Context {
  /** A macro use ends or starts here. */
  adjacent = 1,
  /** A macro use occurs earlier in the same statement, header or bracketed list. */
  afterMacro = 2,
  /** This may be a "while select" header, which needs no ";": it starts with "while" or has a query clause. */
  mayBeLoopHeader = 4,
  /** The statement has its own "select" or similar keyword, so it is known not to be such a header. */
  inDataStatement = 8,
  /** One of these macros may hold a bracket without its partner. */
  mayHoldBracket = 16,
}

/**
 * Decides which syntax errors a macro could explain. The parser does not expand macros, and a macro can hold any
 * part of a statement, list or header. So an error next to a macro use cannot be known to be one, and neither can
 * most errors in the rest of that statement, since the parser may have misjudged what kind of statement it is.
 */
export class MacroContext {
  private readonly contexts: Uint8Array

  constructor(
    private readonly tokens: Tokens,
    partners: Int32Array,
    /** What is known about the text of the macro that a token names. */
    textOfMacro: (token: number) => MacroText,
  ) {
    this.contexts = computeContexts(tokens, partners, textOfMacro)
  }

  /** Whether a macro could explain an error just before `token`. `expected` is the missing node, if any. */
  explainsError(token: number, expected?: K): boolean {
    // Braces are assumed to be balanced within a macro. Otherwise any macro would hide a missing "}".
    if (expected === K.brace_close || expected === K.quote) return false
    if (expected === undefined && this.tokens.kinds[token] === K.stray_brace) return false
    const context = this.contexts[token]!
    const isBracket = expected === K.paren_close || expected === K.bracket_close
    if (isBracket && !(context & Context.mayHoldBracket)) return false
    if (context & Context.adjacent) return true
    if (!(context & Context.afterMacro)) return false
    if (expected === K.expression) return !isOperator(this.tokens.kinds[token - 1]!)
    return expected !== K.semicolon || !this.isStatementBoundary(token)
  }

  /** Whether a statement must end before `token`, whatever the earlier macro holds. */
  private isStatementBoundary(token: number): boolean {
    const { kinds, firstOnLine } = this.tokens
    const kind = kinds[token]!
    if (kind === K.brace_close || kind === K.end_of_file) return true
    const context = this.contexts[token]!
    if (context & Context.mayBeLoopHeader && !(context & Context.inDataStatement)) return false
    // The macro may hold the start of an "insert_recordset".
    if (kind === K.select && kinds[token - 1] === K.paren_close) return false
    const isStart = kind === K.bracket_open || (isWord(kind) && !continuesStatement(kind))
    return firstOnLine[token] === 1 && isStart && !continuesStatement(kinds[token - 1]!)
  }
}

function computeContexts(
  tokens: Tokens,
  partners: Int32Array,
  textOfMacro: (token: number) => MacroText,
): Uint8Array {
  const contexts = new Uint8Array(tokens.count + 1)
  for (let start = 0; start <= tokens.count; )
    start = markStatement(tokens, partners, textOfMacro, contexts, start) + 1
  return contexts
}

/** Fills in the contexts of the statement or header at `start` and returns the index of the token that ends it. */
function markStatement(
  { kinds, firstOnLine }: Tokens,
  partners: Int32Array,
  textOfMacro: (token: number) => MacroText,
  contexts: Uint8Array,
  start: number,
): number {
  const brackets: { closer: number; outer: number }[] = []
  let context = 0
  let firstMacro = -1
  let unknownBrackets = 0
  let isBalanced = true
  let isLabel = false
  let at = start
  for (; ; at++) {
    const kind = kinds[at]!
    const previous = kinds[at - 1]!
    const followsMacro = (contexts[at]! & Context.adjacent) !== 0
    contexts[at]! |= context
    if (brackets.length === 0 && (statementDelimiters.has(kind) || (isLabel && kind === K.colon))) break
    const hasArguments = kinds[at + 1] === K.paren_open && !firstOnLine[at + 1]
    const macroText = kind === K.macro_name ? textOfMacro(at) : MacroText.value
    if (kind === K.macro_name && (macroText !== MacroText.value || hasArguments)) {
      const bracket = macroText === MacroText.unknown ? Context.mayHoldBracket : 0
      if (firstMacro < 0) firstMacro = at
      unknownBrackets |= bracket
      contexts[at]! |= Context.adjacent | bracket
      // The parser consumes these tokens only after looking at the next one, which the macro hides.
      if (previous === K.dot || previous === K.plus || connectingKeywords.has(previous))
        contexts[at - 1]! |= Context.adjacent | bracket
      if (hasArguments) at = partners[at + 1] || at
      contexts[at + 1] = Context.adjacent | bracket
      context |= Context.afterMacro | bracket
    } else if ((kind === K.paren_open || kind === K.bracket_open) && partners[at]) {
      brackets.push({ closer: partners[at]!, outer: context })
      // The contents of brackets parse the same in any statement, except macro arguments and parameter lists.
      const mayBeParameters = previous === K.identifier && kinds[partners[at]! + 1] === K.brace_open
      if (!followsMacro && !mayBeParameters) context = 0
    } else if (at === brackets.at(-1)?.closer) {
      context = brackets.pop()!.outer
    } else if (kind >= K.paren_open && kind <= K.bracket_close) {
      isBalanced = false
    } else if (dataStatementKeywords.has(kind)) {
      const mayBeLoop = previous === K.while || (followsMacro && !firstOnLine[at])
      context |= mayBeLoop ? Context.mayBeLoopHeader : Context.inDataStatement
    } else if (hasTrait(kind, Trait.assignment)) {
      context &= ~Context.mayBeLoopHeader
    } else if (previous !== K.dot) {
      const isClause = context & Context.afterMacro && clauseKeywords.has(kind)
      if (isClause || (kind === K.while && kinds[at + 1] === K.macro_name)) context |= Context.mayBeLoopHeader
      isLabel ||= kind === K.case
    }
  }
  // A macro may hold the missing bracket, so the pairs that were matched around it cannot be trusted.
  if (!isBalanced && firstMacro >= 0) {
    for (let token = firstMacro; token <= at; token++)
      contexts[token]! |= Context.afterMacro | unknownBrackets
  }
  return at
}

function isOperator(kind: K): boolean {
  return precedence[kind] !== 0 || hasTrait(kind, Trait.assignment)
}

const statementDelimiters = new Set<K>([
  K.semicolon,
  K.brace_open,
  K.brace_close,
  K.stray_brace,
  K.end_of_file,
])
const dataStatementKeywords = new Set<K>([K.select, K.delete_from, K.insert_recordset, K.update_recordset])
const clauseKeywords = new Set<K>([K.from, K.group, K.index, K.join, K.order, K.where])
const connectingKeywords = new Set<K>([
  ...clauseKeywords,
  ...[K.at, K.by, K.exists, K.hint, K.notexists, K.outer, K.setting, K.extends, K.implements],
])

/** Whether the word can only be in the middle of a statement or header. */
function continuesStatement(kind: K): boolean {
  return connectingKeywords.has(kind) || hasTrait(kind, Trait.findOption)
}
