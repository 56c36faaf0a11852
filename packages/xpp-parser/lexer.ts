import { createBlockCommentScanner } from '@tarn-forge/common/block-comments'
import { hasTrait, K, keywords, precedence, Trait } from './kinds'

/** The tokens of a text, stored in parallel typed arrays because a megabyte of X++ has about 200,000 of them. */
export class Tokens {
  count = 0
  kinds = new Uint8Array(1024)
  starts = new Int32Array(1024)
  ends = new Int32Array(1024)
  /** 1 for the first token on its line. */
  firstOnLine = new Uint8Array(1024)

  /** Comments and macro directives. They can occur between any two tokens and are hidden from the grammar. */
  readonly trivia: Trivia[] = []
  /** Whether `#if` or `#ifnot` occurred. */
  hasConditions = false
  hasMacros = false
  hasNestedComments = false

  grow(): void {
    const capacity = this.kinds.length * 2
    this.kinds = copyInto(this.kinds, new Uint8Array(capacity))
    this.starts = copyInto(this.starts, new Int32Array(capacity))
    this.ends = copyInto(this.ends, new Int32Array(capacity))
    this.firstOnLine = copyInto(this.firstOnLine, new Uint8Array(capacity))
  }
}

export interface Trivia {
  kind: K.comment | K.macro_directive
  start: number
  end: number
  /** The closing delimiter, if it is missing. */
  missing?: K
}

export function copyInto<T extends Uint8Array | Uint16Array | Int32Array>(from: T, to: T): T {
  to.set(from)
  return to
}

/** The conditional sections to exclude: those under `#if`, or those under `#ifnot`. */
type Condition = '#if' | '#ifnot'

/** An alternative reading of an ambiguous text. */
export interface Variant {
  excluded?: Condition
  /** Ends every block comment at its first closing delimiter. */
  flatComments?: boolean
}

/** Tokenizes any text into `tokens`. The last token is `end_of_file`. */
export function tokenize(text: string, tokens: Tokens, { excluded, flatComments }: Variant = {}): void {
  const { trivia } = tokens
  const search = new ForwardSearch(text)
  const blockCommentEnd = createBlockCommentScanner(text)
  const length = text.length
  let { kinds, starts, ends, firstOnLine } = tokens
  let capacity = kinds.length - 1
  let count = 0
  let at = 0
  let atLineStart = 1
  trivia.length = 0
  tokens.hasConditions = false
  tokens.hasMacros = false
  tokens.hasNestedComments = false

  while (at < length) {
    const start = at
    const c = text.charCodeAt(at)
    let kind: K
    switch (c < 128 ? charClasses[c]! : nonAsciiClass(c)) {
      case Char.newline:
        atLineStart = 1
        at++
        continue
      case Char.space:
        at++
        continue
      case Char.letter: {
        // Keywords are looked up by a case-insensitive hash; `| 32` lowercases an ASCII letter.
        let hash = c | 32
        let next = text.charCodeAt(++at)
        while (next < 128 ? charClasses[next]! <= Char.digit : isLetter(next)) {
          hash = (Math.imul(hash, 31) + (next | 32)) | 0
          next = text.charCodeAt(++at)
        }
        kind = at - start <= maxKeywordLength ? wordKind(text, start, at, hash) : K.identifier
        break
      }
      case Char.digit:
        at = numberEnd(text, at)
        kind = numberKind(text, start, at)
        break
      case Char.single:
        kind = singles[c]!
        at++
        break
      case Char.operator:
        if (c === SLASH) {
          const next = text.charCodeAt(at + 1)
          if (next === SLASH) {
            at = lineEnd(text, at)
            trivia.push({ kind: K.comment, start, end: at })
            continue
          }
          if (next === STAR) {
            // An unterminated comment ends with its line, so that the rest of the text is still parsed as code.
            const firstClose = search.find('*/', at + 2)
            const close = firstClose < 0 ? -1 : flatComments ? firstClose + 2 : blockCommentEnd(at)
            tokens.hasNestedComments ||= close > firstClose + 2
            at = close < 0 ? lineEnd(text, at) : close
            trivia.push({
              kind: K.comment,
              start,
              end: at,
              missing: close < 0 ? K.comment_end : undefined,
            })
            continue
          }
        }
        if (c === DOT && isDigit(text.charCodeAt(at + 1))) {
          at = numberEnd(text, at)
          kind = K.real_literal
          break
        }
        kind = operatorKind(c, text.charCodeAt(at + 1))
        at += kind === singles[c] ? 1 : 2
        break
      case Char.quote:
        at = stringEnd(text, at)
        kind = at < 0 ? K.open_string : K.string_literal
        if (at < 0) at = lineEnd(text, start)
        break
      case Char.at: {
        const next = text.charCodeAt(at + 1)
        if (next === DOUBLE_QUOTE || next === SINGLE_QUOTE) {
          at = verbatimEnd(text, at + 1, search)
          kind = at < 0 ? K.open_string : K.string_literal
          if (at < 0) at = lineEnd(text, start)
        } else {
          at = wordEnd(text, at + 1)
          kind = at > start + 1 ? K.identifier : K.unknown_text
        }
        break
      }
      case Char.hash: {
        const nameEnd = wordEnd(text, at + 1)
        const directive = directives.get(text.slice(at + 1, nameEnd).toLowerCase())
        if (
          directive !== undefined &&
          (directive >= Directive.end || isNextAfterSpaces(text, nameEnd, DOT))
        ) {
          const item = readDirective(text, start, nameEnd, directive, search)
          if (directive === Directive.library && isValue(text, item.end, kinds[count - 1])) {
            tokens.hasMacros = true
            kind = K.macro_name
            at = item.end
            break
          }
          if (directive === Directive.condition) {
            tokens.hasConditions = true
            const isExcluded = text.slice(start, nameEnd).toLowerCase() === excluded
            if (isExcluded || isNever(text.slice(start, item.end))) item.end = conditionEnd(text, item.end)
          }
          trivia.push(item)
          at = item.end
          continue
        }
        at = nameEnd
        tokens.hasMacros = true
        kind = at > start + 1 ? K.macro_name : K.unknown_text
        break
      }
      default:
        // Merge a run of unknown characters into one token; binary content is full of them.
        do at++
        while (at < length && classOf(text.charCodeAt(at)) === Char.unknown)
        kind = K.unknown_text
    }
    if (count === capacity) {
      tokens.grow()
      ;({ kinds, starts, ends, firstOnLine } = tokens)
      capacity = kinds.length - 1
    }
    kinds[count] = kind
    starts[count] = start
    ends[count] = at
    firstOnLine[count] = atLineStart
    atLineStart = 0
    count++
  }
  kinds[count] = K.end_of_file
  starts[count] = length
  ends[count] = length
  firstOnLine[count] = 1
  tokens.count = count
}

const DOUBLE_QUOTE = 34
const SINGLE_QUOTE = 39
const OPEN_PARENTHESIS = 40
const STAR = 42
const DOT = 46
const SLASH = 47
const BACKSLASH = 92
const NEWLINE = 10

// Word characters come first, so that `<= Char.digit` tests for them.
enum Char {
  letter,
  digit,
  newline,
  space,
  single,
  operator,
  quote,
  at,
  hash,
  unknown,
}

const singles: Partial<Record<number, K>> = codes({
  '{': K.brace_open,
  '}': K.brace_close,
  '(': K.paren_open,
  ')': K.paren_close,
  '[': K.bracket_open,
  ']': K.bracket_close,
  ';': K.semicolon,
  ',': K.comma,
  '?': K.question,
  '~': K.tilde,
  '.': K.dot,
  ':': K.colon,
  '=': K.equals,
  '+': K.plus,
  '-': K.minus,
  '*': K.star,
  '/': K.slash,
  '%': K.percent,
  '<': K.less,
  '>': K.greater,
  '&': K.ampersand,
  '|': K.pipe,
  '^': K.caret,
  '!': K.bang,
})

const doubles = new Map<number, K>(
  Object.entries({
    '::': K.double_colon,
    '++': K.plus_plus,
    '--': K.minus_minus,
    '+=': K.plus_equals,
    '-=': K.minus_equals,
    '*=': K.star_equals,
    '/=': K.slash_equals,
    '%=': K.percent_equals,
    '&=': K.ampersand_equals,
    '|=': K.pipe_equals,
    '^=': K.caret_equals,
    '==': K.equal_equal,
    '!=': K.not_equal,
    '<=': K.less_equal,
    '>=': K.greater_equal,
    '<<': K.shift_left,
    '>>': K.shift_right,
    '&&': K.and_and,
    '||': K.or_or,
  }).map(([text, kind]) => [text.charCodeAt(0) * 128 + text.charCodeAt(1), kind]),
)

const charClasses = Uint8Array.from({ length: 128 }, (_, code) => {
  const char = String.fromCharCode(code)
  if (/[a-z_]/i.test(char)) return Char.letter
  if (/\d/.test(char)) return Char.digit
  if (char === '\n') return Char.newline
  if (/\s/.test(char)) return Char.space
  if ('{}()[];,?~'.includes(char)) return Char.single
  if (singles[code] !== undefined) return Char.operator
  if (char === '"' || char === "'") return Char.quote
  if (char === '@') return Char.at
  return char === '#' ? Char.hash : Char.unknown
})

function codes(kinds: Record<string, K>): Partial<Record<number, K>> {
  return Object.fromEntries(Object.entries(kinds).map(([char, kind]) => [char.charCodeAt(0), kind]))
}

function operatorKind(first: number, second: number): K {
  // Fast path: most operators are followed by a space or a name.
  if (second < 33 || charClasses[second] !== Char.operator) return singles[first]!
  return doubles.get(first * 128 + second) ?? singles[first]!
}

function nonAsciiClass(code: number): Char {
  if (isLetter(code)) return Char.letter
  // Treat invisible format characters as spaces; they come with text pasted from web pages.
  return /[\s\p{Cf}]/u.test(String.fromCharCode(code)) ? Char.space : Char.unknown
}

function classOf(code: number): Char {
  return code < 128 ? charClasses[code]! : nonAsciiClass(code)
}

function isLetter(code: number): boolean {
  return code >= 128 && /[\p{L}\p{M}\p{Nd}]/u.test(String.fromCharCode(code))
}

function isDigit(code: number): boolean {
  return code >= 48 && code <= 57
}

function wordEnd(text: string, at: number): number {
  let end = at
  for (let c = text.charCodeAt(end); c < 128 ? charClasses[c]! <= Char.digit : isLetter(c); ) {
    c = text.charCodeAt(++end)
  }
  return end
}

function lineEnd(text: string, at: number): number {
  const end = text.indexOf('\n', at)
  if (end < 0) return text.length
  return text[end - 1] === '\r' ? end - 1 : end
}

// Keywords

const maxKeywordLength = Math.max(...keywords.map((word) => word?.length ?? 0))
const BUCKETS = 1024
const buckets: K[][] = Array.from({ length: BUCKETS }, () => [])
keywords.forEach((word, kind) => {
  if (!word) return
  let hash = word.charCodeAt(0) | 32
  for (let at = 1; at < word.length; at++) hash = (Math.imul(hash, 31) + (word.charCodeAt(at) | 32)) | 0
  buckets[hash & (BUCKETS - 1)]!.push(kind)
})

function wordKind(text: string, start: number, end: number, hash: number): K {
  const bucket = buckets[hash & (BUCKETS - 1)]!
  next: for (let index = 0; index < bucket.length; index++) {
    const word = keywords[bucket[index]!]!
    if (word.length !== end - start) continue
    for (let at = 0; at < word.length; at++) {
      if ((text.charCodeAt(start + at) | 32) !== (word.charCodeAt(at) | 32)) continue next
    }
    return bucket[index]!
  }
  return K.identifier
}

// Literals

const datetime = /\d{4}-\d{1,2}-\d{1,2}T\d{1,2}:\d{1,2}(:\d{1,2})?/iy
const date = /\d{1,2}\\\d{1,2}\\\d{1,4}/y
const number = /0x[\da-f]+[ul]*|(\d+(\.(?=e[+-]?\d|[^.\p{L}_]|$)\d*)?|\.\d+)(e[+-]?\d+)?[ul]*/iuy

function numberEnd(text: string, at: number): number {
  // Fast path: nearly all numbers are plain digits.
  let end = at
  let c = text.charCodeAt(end)
  while (isDigit(c)) c = text.charCodeAt(++end)
  const pattern = c === BACKSLASH ? date : c === 45 && end - at === 4 ? datetime : number
  if (pattern === number && c !== DOT && !(c < 128 && charClasses[c] === Char.letter)) return end
  pattern.lastIndex = at
  return pattern.test(text) ? pattern.lastIndex : end
}

function numberKind(text: string, start: number, end: number): K {
  for (let at = start + 1; at < end; at++) {
    const c = text.charCodeAt(at)
    if (isDigit(c)) continue
    if (c === BACKSLASH) return K.date_literal
    if (c === 45 && at === start + 4) return K.datetime_literal
    // Any non-digit other than the "x" of "0x" and the suffixes "u" and "l" makes it a real number.
    return 'xXuUlL'.includes(text.charAt(at)) ? K.integer_literal : K.real_literal
  }
  return K.integer_literal
}

/** Returns the end of the string at `at`, or -1 if its line ends first. A doubled quote is an escape. */
function stringEnd(text: string, at: number): number {
  const quote = text.charCodeAt(at)
  for (let end = at + 1; end < text.length; end++) {
    const c = text.charCodeAt(end)
    if (c === quote) {
      if (text.charCodeAt(end + 1) !== quote) return end + 1
      end++
    }
    if (c === NEWLINE) return -1
    if (c === BACKSLASH && text.charCodeAt(end + 1) !== NEWLINE) end++
  }
  return -1
}

/** Returns the end of the verbatim string whose quote is at `at`, or -1. A doubled quote is an escape. */
function verbatimEnd(text: string, at: number, search: ForwardSearch): number {
  const quote = text.charAt(at)
  let end = search.find(quote, at + 1)
  while (end >= 0 && text[end + 1] === quote) end = search.find(quote, end + 2)
  return end < 0 ? -1 : end + 1
}

// Macro directives

enum Directive {
  /** Takes a name. */
  name,
  /** Takes the name of a library, whose text can also be a part of an expression. */
  library,
  /** Takes a name and perhaps a value in parentheses. */
  value,
  condition,
  /** Takes a name and all text up to `#endmacro`. */
  text,
  /** Takes no arguments. */
  end,
  /** Takes the rest of its line. */
  line,
}

const directives = new Map<string, Directive>([
  ['define', Directive.value],
  ['globaldefine', Directive.value],
  ['undef', Directive.name],
  ['macrolib', Directive.library],
  ['definc', Directive.name],
  ['defdec', Directive.name],
  ['if', Directive.condition],
  ['ifnot', Directive.condition],
  ['localmacro', Directive.text],
  ['macro', Directive.text],
  ['globalmacro', Directive.text],
  ['endif', Directive.end],
  ['endmacro', Directive.end],
  ['region', Directive.line],
  ['endregion', Directive.line],
])

function readDirective(
  text: string,
  start: number,
  wordEndsAt: number,
  directive: Directive,
  search: ForwardSearch,
): Trivia {
  const item: Trivia = { kind: K.macro_directive, start, end: wordEndsAt }
  if (directive === Directive.end) return item
  if (directive === Directive.line) return { ...item, end: lineEnd(text, start) }
  const nameEnd = wordEnd(text, skipSpaces(text, text.indexOf('.', wordEndsAt) + 1))
  item.end = nameEnd
  if (directive === Directive.text) {
    const end = macroBodyEnd(nameEnd, search)
    if (end >= 0) item.end = end
    else if (text.slice(start, wordEndsAt).toLowerCase() !== '#macro') item.missing = K.macro_end
  } else if (directive > Directive.library && isNextAfterSpaces(text, nameEnd, OPEN_PARENTHESIS)) {
    const close = valueEnd(text, text.indexOf('(', nameEnd))
    if (close < 0) {
      item.end = lineEnd(text, nameEnd)
      item.missing = K.paren_close
    } else {
      item.end = close
    }
  }
  return item
}

const MACRO_END = /#endmacro|\bendmacro\b/gi
const MACRO_DELIMITER = /#(?:endmacro|(?:local|global)?macro\s*\.)/gi

/** Returns the offset after the `#endmacro` that ends a macro body, or -1. The "#" is optional. */
function macroBodyEnd(from: number, search: ForwardSearch): number {
  let end = search.match(MACRO_END, from)
  if (end && !end[0].startsWith('#')) {
    // The bare word is only part of the body, a comment for example, if the body also has a regular end.
    const delimiter = search.match(MACRO_DELIMITER, end.index)
    if (delimiter?.[0].toLowerCase() === '#endmacro') end = delimiter
  }
  return end ? end.index + end[0].length : -1
}

/** Returns the end of the macro value whose "(" is at `open`, or -1. The value may contain balanced parentheses. */
function valueEnd(text: string, open: number): number {
  const end = lineEnd(text, open)
  let depth = 0
  let first = -1
  for (let at = open; at < end; at++) {
    const c = text[at]
    // Skip a quoted parenthesis, as in #define.Close(')').
    if ((c === '"' || c === "'") && text[at + 2] === c) at += 2
    if (c === '(') depth++
    if (c !== ')') continue
    if (first < 0) first = at + 1
    if (--depth === 0) return at + 1
  }
  if (first >= 0) return first
  // The value may span lines. If code punctuation comes before the next ")", the closing ")" is missing.
  const rest = /[(){};#]/g
  rest.lastIndex = end
  return rest.exec(text)?.[0] === ')' ? rest.lastIndex : -1
}

/** Whether the library that ends at the offset stands for a value: it has arguments, or an operand is due. */
function isValue(text: string, end: number, previous: K | undefined): boolean {
  if (text.charCodeAt(end) === OPEN_PARENTHESIS) return true
  if (previous === undefined) return false
  return precedence[previous] !== 0 || hasTrait(previous, Trait.assignment) || beforeOperand.has(previous)
}

const beforeOperand = new Set<K>([
  ...[K.comma, K.paren_open, K.bracket_open, K.question, K.bang],
  ...[K.case, K.return, K.where],
])

/** `#if.never` is the idiom for disabling old code: the name is never defined, so any text may follow. */
function isNever(condition: string): boolean {
  return /^#if\s*\.\s*never$/i.test(condition)
}

/** Returns the end of the `#endif` that matches the condition ending at `from`. */
function conditionEnd(text: string, from: number): number {
  const marks = /#(if|ifnot)\s*\.|#endif/gi
  marks.lastIndex = from
  for (let depth = 1, mark = marks.exec(text); mark; mark = marks.exec(text)) {
    depth += mark[1] ? 1 : -1
    if (depth === 0) return marks.lastIndex
  }
  return text.length
}

function skipSpaces(text: string, from: number): number {
  let at = from
  while (text[at] === ' ' || text[at] === '\t') at++
  return at
}

function isNextAfterSpaces(text: string, from: number, code: number): boolean {
  return text.charCodeAt(skipSpaces(text, from)) === code
}

/**
 * Searches from increasing offsets. A failed search is never repeated, which keeps a text full of unterminated
 * constructs from taking quadratic time.
 */
class ForwardSearch {
  private readonly absent = new Set<string | RegExp>()

  constructor(private readonly text: string) {}

  /** Returns the offset of `wanted` at or after `from`, or -1. */
  find(wanted: string, from: number): number {
    const found = this.absent.has(wanted) ? -1 : this.text.indexOf(wanted, from)
    if (found < 0) this.absent.add(wanted)
    return found
  }

  /** Returns the first match of a global pattern at or after `from`. */
  match(pattern: RegExp, from: number): RegExpExecArray | null {
    pattern.lastIndex = from
    const found = this.absent.has(pattern) ? null : pattern.exec(this.text)
    if (!found) this.absent.add(pattern)
    return found
  }
}
