import { createBlockCommentScanner } from '@tarn-forge/common/block-comments'

/** Where a line starts: in code, in a block comment, or in a verbatim string with this quote mark. */
type Inside = 'code' | 'comment' | '"' | "'"

/** The tokenizer state carried from one line to the next. */
export class XppLineState {
  constructor(
    readonly inside: Inside = 'code',
    /** The parenthesis depth inside the current data statement, or -1 outside of one. */
    readonly queryDepth = -1,
  ) {}

  clone() {
    return this
  }

  equals(other: XppLineState) {
    return other.inside === this.inside && other.queryDepth === this.queryDepth
  }
}

interface XppToken {
  startIndex: number
  scopes: string
}

const KEYWORDS = words(`
  abstract as break breakpoint byref case catch changecompany class client const continue
  default delegate delete_from display div do edit else eventhandler extends false final finally flush for if
  implements insert_recordset interface internal is like mod new next null print private protected public readonly
  retry return select server static super switch this throw true try ttsabort ttsbegin ttscommit unchecked
  update_recordset using var while`)

/** These are common method and field names, so they count as keywords only inside a data statement. */
const QUERY_WORDS = words(`
  asc avg by count crosscompany desc exists firstfast firstonly firstonly10 firstonly100
  firstonly1000 forceliterals forcenestedloop forceplaceholders forceselectorder forupdate from group hint in index
  join maxof minof nofetch notexists optimisticlock order outer pessimisticlock repeatableread reverse setting sum
  validtimestate where`)

const QUERY_STARTS = words('select delete_from update_recordset insert_recordset')
const PRIMITIVE_TYPES = words(
  'anytype boolean container date guid int int64 real str timeofday utcdatetime void',
)
const KEYWORDS_BEFORE_TYPE = words('new extends implements as is class interface')

const WORD = /@?[\p{L}_][\p{L}\p{N}_]*/uy
const STRING_START = /@?["']/y
/** Everything but words and strings. */
const LEXEMES: [scopes: string, pattern: RegExp][] = [
  ['white', /\s+/y],
  ['comment', /\/\/.*/y],
  ['comment.quote', /\/\*/y],
  ['delimiter.parenthesis', /[()]/y],
  ['delimiter.curly', /[{}]/y],
  ['delimiter.bracket', /[[\]]/y],
  ['number.date', /\d{4}-\d\d?-\d\d?T\d\d?:\d\d?(?::\d\d?)?|\d\d?\\\d\d?\\\d{1,4}/iy],
  ['number.float', /(?:\d*\.\d+|\d+\.(?![.\p{L}_]))(?:e[+-]?\d+)?|\d+\.?e[+-]?\d+/iuy],
  ['number', /(?:0x[\da-f]+|\d+)[ul]*/iy],
  ['delimiter', /::|[.,;:]/y],
  ['operator', /[-+*/%=!<>&|^~?]/y],
  ['keyword.directive', /#\w+/y],
  ['identifier', /./suy],
]

const CALL = /\s*\(/y
/** Matches the variable name after a type, with optional array brackets in between. */
const DECLARED_NAME = /(?:\[[\s,]*\])?\s+([\p{L}_][\p{L}\p{N}_]*)/uy
/** Intrinsic functions such as `tableStr` and `fieldNum`, which take an unquoted element name. */
const INTRINSIC = /^[a-z]+(?:str|num|pname)$/

/** The tokens of one line of X++, given without its line break. */
export function tokenizeXppLine(line: string, start: XppLineState) {
  const tokens: XppToken[] = []
  let { inside, queryDepth } = start
  let at = 0
  // The previous two tokens, in lower case.
  let previous = ''
  let beforePrevious = ''

  while (at < line.length) {
    let text: string | undefined
    if (inside === 'comment') addSection('comment', '*/', commentCloser(line, at))
    else if (inside !== 'code') addSection('string', inside, closingQuote(line, at, inside))
    else if ((text = matchAt(WORD, line, at))) addWord(text)
    else if ((text = matchAt(STRING_START, line, at))) addString(text)
    else addLexeme()
  }
  return { tokens, endState: new XppLineState(inside, queryDepth) }

  function add(scopes: string, length: number) {
    if (length > 0 && tokens.at(-1)?.scopes !== scopes) tokens.push({ startIndex: at, scopes })
    at += length
  }

  function remember(lexeme: string) {
    beforePrevious = previous
    previous = lexeme
  }

  /** Consumes the rest of a block comment or verbatim string, which may continue on the next line. */
  function addSection(scopes: string, end: string, found: number) {
    add(scopes, (found < 0 ? line.length : found) - at)
    if (found < 0) return
    add(`${scopes}.quote`, end.length)
    inside = 'code'
  }

  function addString(opening: string) {
    add('string.quote', opening.length)
    remember(opening)
    const quote = opening.at(-1) as '"' | "'"
    if (opening.startsWith('@')) {
      inside = quote
      return
    }
    while (at < line.length && line[at] !== quote) {
      const plain = matchAt(quote === '"' ? /[^"\\]+/y : /[^'\\]+/y, line, at)
      if (plain) add('string', plain.length)
      else add(/[nrt\\"']/.test(line[at + 1] ?? '') ? 'string.escape' : 'string.invalid', 2)
    }
    add('string.quote', line.length > at ? 1 : 0)
  }

  function addWord(word: string) {
    const name = word.toLowerCase()
    const scopes = scopesOf(word, name)
    if (scopes === 'keyword' && QUERY_STARTS.has(name)) queryDepth = Math.max(queryDepth, 0)
    add(scopes, word.length)
    remember(name)
  }

  function addLexeme() {
    for (const [scopes, pattern] of LEXEMES) {
      const lexeme = matchAt(pattern, line, at)
      if (!lexeme) continue
      add(scopes, lexeme.length)
      if (scopes === 'comment.quote') inside = 'comment'
      else if (scopes !== 'white') remember(lexeme)
      if (queryDepth >= 0) {
        if (lexeme === '(') queryDepth++
        else if (lexeme === ')') queryDepth--
        else if (lexeme === ';' || lexeme === '{') queryDepth = -1
      }
      return
    }
  }

  function scopesOf(word: string, name: string): string {
    const end = at + word.length
    const isMember = previous === '.' || previous === '::'
    if (!isMember && isKeyword(name)) return 'keyword'
    if (!isMember && PRIMITIVE_TYPES.has(name)) return 'type'

    const isAttribute = previous === '[' && line.slice(0, at).trim() === '['
    const isElementName = previous === '(' && INTRINSIC.test(beforePrevious) && /^\p{Lu}/u.test(word)
    if (KEYWORDS_BEFORE_TYPE.has(previous) || isAttribute || isElementName || line.startsWith('::', end)) {
      return 'type.identifier'
    }
    if (matchAt(CALL, line, end)) return 'identifier.function'

    DECLARED_NAME.lastIndex = end
    const declared = DECLARED_NAME.exec(line)?.[1]
    return declared && !isKeyword(declared.toLowerCase()) ? 'type.identifier' : 'identifier'
  }

  function isKeyword(name: string) {
    return KEYWORDS.has(name) || (queryDepth >= 0 && QUERY_WORDS.has(name))
  }
}

/** Returns the offset of the quote that closes a verbatim string on this line, or -1. */
function closingQuote(line: string, from: number, quote: string): number {
  let found = line.indexOf(quote, from)
  // A doubled quote is an escape and doesn't end the string.
  while (found >= 0 && line[found + 1] === quote) found = line.indexOf(quote, found + 2)
  return found
}

/** A complete inner comment, or a closing delimiter. An opener right after a word is part of a file pattern. */
const INNER_COMMENT_OR_CLOSER = /(?<![\w/*])\/\*.*?\*\/|\*\//g

/**
 * Returns the offset of the delimiter that closes a block comment on this line, or -1. Whether an inner opener
 * nests depends on later lines, which the editor does not show to a tokenizer. So only inner comments that are
 * complete on one line count as nested, and on the comment's first line only if it also closes there.
 */
function commentCloser(line: string, from: number): number {
  if (from > 0) {
    const end = createBlockCommentScanner(line)(from - '/*'.length)
    return end < 0 ? -1 : end - '*/'.length
  }
  // Without the rest of the line, the search for the end of each inner comment is short.
  const closed = line.slice(0, line.lastIndexOf('*/') + '*/'.length)
  return [...closed.matchAll(INNER_COMMENT_OR_CLOSER)].find(([match]) => match === '*/')?.index ?? -1
}

function words(list: string) {
  return new Set(list.trim().split(/\s+/))
}

function matchAt(sticky: RegExp, line: string, at: number): string | undefined {
  sticky.lastIndex = at
  return sticky.exec(line)?.[0]
}
