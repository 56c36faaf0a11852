// Splits X++ into the tokens of the full-text table `source_words`. Any substring of the source then maps to a
// phrase of adjacent tokens, so a search reads few files that don't contain it.
//
//   if (!ret)   ->   if #fi $281 $210 ret #ter $292
//
// - A word gives two tokens: the word itself, then "#" with its last characters in reverse order. A prefix
//   query on the second finds words by their ending, for a search text that starts in the middle of a word.
// - A symbol gives "$", its character code in hex, and a digit for the whitespace around it.
// - Whitespace gives "$" if it contains a line break, and otherwise no token.

/** Flags in the last digit of a symbol token. */
export const SPACE_BEFORE = 1
export const SPACE_AFTER = 2

/** Word tokens sort after this character, ending and symbol tokens before it. */
export const FIRST_WORD_BOUND = '%'

/** Longer endings would enlarge the vocabulary and rarely exclude another file. */
const MAX_ENDING_BYTES = 12

const LINE_FEED = 10
const SPACE = 32
const ENDING_MARK = '#'.charCodeAt(0)
const SYMBOL_MARK = '$'.charCodeAt(0)
const HEX_DIGITS = Buffer.from('0123456789abcdef')
/** The worst case is a symbol: "$", three digits and a space. */
const MAX_OUTPUT_PER_BYTE = 5

/** Reused between calls, since allocating a buffer for each file costs more than tokenizing it. */
const sharedOutput = Buffer.allocUnsafeSlow(1 << 22)

/** By UTF-8 byte. `normalize` leaves no non-ASCII characters other than letters and digits. */
const IS_WORD_BYTE = Uint8Array.from({ length: 256 }, (_, byte) =>
  Number(byte > 127 || /\w/.test(String.fromCharCode(byte))),
)

/**
 * Returns the space-separated tokens as UTF-8, valid until the next call. It works on bytes for speed, because all
 * source code passes through here.
 */
export function tokenizeSource(source: string): Buffer {
  // The padding lets the loops look one byte to either side.
  const input = Buffer.from(` ${normalize(source)} `)
  const capacity = input.length * MAX_OUTPUT_PER_BYTE
  const output = capacity > sharedOutput.length ? Buffer.allocUnsafeSlow(capacity) : sharedOutput
  return output.subarray(0, writeTokens(input, output))
}

/** Returns the number of bytes written. */
function writeTokens(input: Uint8Array, output: Uint8Array): number {
  const end = input.length - 1
  let length = 0
  for (let at = 1; at < end; ) {
    const byte = input[at]!
    if (byte <= SPACE) {
      let hasLineBreak = false
      for (; at < end && input[at]! <= SPACE; at++) hasLineBreak ||= input[at] === LINE_FEED
      // Leading and trailing whitespace is ignored, so a search text always starts and ends with a word or symbol.
      if (!hasLineBreak || length === 0 || at === end) continue
      output[length++] = SYMBOL_MARK
    } else if (IS_WORD_BYTE[byte]) {
      const start = at
      while (IS_WORD_BYTE[input[at]!]) at++
      for (let from = start; from < at; from++) output[length++] = input[from]!
      output[length++] = SPACE
      output[length++] = ENDING_MARK
      for (let from = at - 1; from >= start && from >= at - MAX_ENDING_BYTES; from--) {
        // Reversed multi-byte characters would be invalid UTF-8, so their bytes are hashed to hex digits.
        output[length++] = input[from]! > 127 ? HEX_DIGITS[input[from]! & 15]! : input[from]!
      }
    } else {
      const spacing =
        (input[at - 1]! <= SPACE ? SPACE_BEFORE : 0) | (input[at + 1]! <= SPACE ? SPACE_AFTER : 0)
      output[length++] = SYMBOL_MARK
      output[length++] = HEX_DIGITS[byte >> 4]!
      output[length++] = HEX_DIGITS[byte & 15]!
      output[length++] = HEX_DIGITS[spacing]!
      at++
    }
    output[length++] = SPACE
  }
  return length
}

export function tokensOf(text: string): string[] {
  return tokenizeSource(text).toString().split(' ').slice(0, -1)
}

/** The distinct word tokens of the source. */
export function wordsOf(source: string): Set<string> {
  return new Set(normalize(source).match(/[\p{L}\p{N}_]+/gu))
}

export function isSymbolToken(token: string): boolean {
  return token.charCodeAt(0) === SYMBOL_MARK
}

/** Returns the symbol token as it is and with the given whitespace flag cleared. */
export function withOptionalSpace(token: string, flag: number): string[] {
  return [token, token.slice(0, -1) + (Number(token.at(-1)) & ~flag)]
}

/** Lower-cases the text and replaces every non-ASCII symbol with "?". */
function normalize(text: string): string {
  const lowerCase = text.toLowerCase()
  if (Buffer.byteLength(lowerCase) === lowerCase.length) return lowerCase
  // A sigma is lower-cased differently at the end of a word, and a search text can end anywhere.
  return lowerCase.replaceAll('ς', 'σ').replace(/[^\0-\x7f\p{L}\p{N}]/gu, '?')
}
