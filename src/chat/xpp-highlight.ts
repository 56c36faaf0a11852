/**
 * Splits X++ code into coloured and plain tokens for display in the chat. A global pattern finds
 * where a token may start, `readToken` extends block comments and strings to their end, and
 * `classOf` picks the class. Whatever gets no class is collected as plain text between the
 * coloured tokens.
 */
export interface CodeToken {
  text: string
  /** Absent for plain text. */
  cls?: 'com' | 'str' | 'num' | 'kw' | 'type'
}

const CHAT_XPP_KEYWORDS = new Set(
  `abstract anytype as asc at avg break by case catch changecompany class client container continue count
  crosscompany date default desc display div do edit else enum eventhandler exists extends false final firstfast
  firstonly firstonly10 firstonly100 firstonly1000 for forceliterals forcenestedloop forceplaceholders
  forceselectorder foreach forupdate from group guid if implements in int int64 interface is join like maxof minof
  mod new next nofetch notexists null order outer private protected public real repeat retry return reverse select
  server static str sum super switch this throw true try ttsabort ttsbegin ttscommit utcdatetime void where
  while`.split(/\s+/),
)

/**
 * Line comments, numbers and words match whole; block comments and strings match just by their
 * opener.
 */
const TOKEN_START = /\/\/[^\n]*|\/\*|"|\d+(?:\.\d+)?|[A-Za-z_]\w*/g
/**
 * The `y` flag makes a match begin exactly at `lastIndex`, so an opener can't pair with a later
 * comment or string.
 */
const DELIMITED = new Map([
  ['/*', /\/\*.*?\*\//sy],
  ['"', /"[^"\\]*(?:\\.[^"\\]*)*"/sy],
])

/** Splits code into tokens whose texts, joined, are the code. An unclosed comment or string is not a token. */
export function tokenizeXppForChat(code: string): CodeToken[] {
  const tokens: CodeToken[] = []
  // If one opener is never closed, no later one of its kind is; skipping those keeps the scan linear.
  const unclosed = new Set<string>()
  let plainStart = 0

  function readToken(start: string, offset: number) {
    const delimited = DELIMITED.get(start)
    if (!delimited) return start
    if (unclosed.has(start)) return undefined
    delimited.lastIndex = offset
    const text = delimited.exec(code)?.[0]
    if (!text) unclosed.add(start)
    return text
  }

  // The pattern is shared between calls and carries its position with it.
  TOKEN_START.lastIndex = 0
  for (let match = TOKEN_START.exec(code); match; match = TOKEN_START.exec(code)) {
    const text = readToken(match[0], match.index)
    const cls = text && classOf(text)
    // `plainStart` stays put, so this text joins the next plain token. After an unclosed opener,
    // the scan goes on right behind it.
    if (!cls) continue
    if (match.index > plainStart) tokens.push({ text: code.slice(plainStart, match.index) })
    tokens.push({ text, cls })
    // Jumps past the whole token, so that words inside a string or comment aren't coloured.
    plainStart = TOKEN_START.lastIndex = match.index + text.length
  }
  if (plainStart < code.length) tokens.push({ text: code.slice(plainStart) })
  return tokens
}

/**
 * Keywords are tested before types and in any case: "Select" is a keyword, "CustTable" a type and
 * "custTable" plain.
 */
function classOf(text: string): CodeToken['cls'] {
  if (text[0] === '/') return 'com'
  if (text[0] === '"') return 'str'
  if (/^\d/.test(text)) return 'num'
  if (CHAT_XPP_KEYWORDS.has(text.toLowerCase())) return 'kw'
  return /^[A-Z]/.test(text) ? 'type' : undefined
}
