// Splits X++ into the tokens of the full-text table `source_words`. Any substring of the source then maps to a
// phrase of adjacent tokens, so a search reads few files that don't contain it.
//
//   if (!ret)   ->   if #fi $s ( ! ret #ter )
//
// - A word gives two tokens: the word itself, then "#" with its last characters in reverse order. A prefix
//   query on the second finds words by their ending, for a search text that starts in the middle of a word.
// - Each symbol is a token of its own.
// - Between these, "$n" marks an unusual line break, and "$s" a space that is present or missing against the usual
//   style (see `usualGap`). A token for every gap would be so frequent that it would slow indexing and every query.
import { isAscii } from 'node:buffer'

/** All ASCII characters that aren't part of a word, and the underscore. */
export const SYMBOLS = String.fromCharCode(...Array(128).keys()).replace(/[\0- a-z\d]/gi, '')
/** Word tokens sort after this character, ending tokens before it. */
export const FIRST_WORD_BOUND = '/'

/** Longer endings would make indexing slower and rarely exclude another file. */
const MAX_ENDING_BYTES = 8

const NO_GAP = 0
const LINE_BREAK = 10
const SPACE = 32
const COMMA = ','.charCodeAt(0)
const SEMICOLON = ';'.charCodeAt(0)
const OPEN_BRACE = '{'.charCodeAt(0)
const CLOSE_BRACE = '}'.charCodeAt(0)
const EQUALS = '='.charCodeAt(0)
const AMPERSAND = '&'.charCodeAt(0)
const BAR = '|'.charCodeAt(0)
const LINE_BREAK_CODE = 'n'.charCodeAt(0)
const SPACING_CODE = 's'.charCodeAt(0)
const ENDING_MARK = '#'.charCodeAt(0)
const GAP_MARK = '$'.charCodeAt(0)
const HEX_DIGITS = Buffer.from('0123456789abcdef')
/** The worst case is a one-letter word after a mark, such as "$s a #a ". */
const MAX_OUTPUT_PER_BYTE = 8

/** Reused between calls, since allocating a buffer for each file costs more than tokenizing it. */
const sharedOutput = Buffer.allocUnsafeSlow(1 << 22)

const LOWER_CASE = Uint8Array.from({ length: 256 }, (_, byte) =>
  byte < 128 ? String.fromCharCode(byte).toLowerCase().charCodeAt(0) : byte,
)

/** By UTF-8 byte. `normalize` leaves no non-ASCII characters other than letters and digits. */
const IS_WORD_BYTE = Uint8Array.from({ length: 256 }, (_, byte) =>
  Number(byte > 127 || /\w/.test(String.fromCharCode(byte))),
)

/**
 * Returns the space-separated tokens of a UTF-8 text, valid until the next call. It works on bytes for speed, because
 * all source code passes through here.
 */
export function tokenizeSource(source: Buffer): Buffer {
  const input = isAscii(source) ? source : Buffer.from(normalize(source.toString()))
  const capacity = input.length * MAX_OUTPUT_PER_BYTE
  const output = capacity > sharedOutput.length ? Buffer.allocUnsafeSlow(capacity) : sharedOutput
  return output.subarray(0, writeTokens(input, output))
}

/** Returns the number of bytes written. */
function writeTokens(input: Uint8Array, output: Uint8Array): number {
  const end = input.length
  let length = 0
  let at = 0
  for (;;) {
    const gapStart = at
    let hasLineBreak = false
    for (; at < end && input[at]! <= SPACE; at++) hasLineBreak ||= input[at] === LINE_BREAK
    if (at === end) return length

    const byte = input[at]!
    const gap = hasLineBreak ? LINE_BREAK : at > gapStart ? SPACE : NO_GAP
    if (gapStart > 0 && gap !== usualGap(input[gapStart - 1]!, byte)) {
      output[length++] = GAP_MARK
      output[length++] = hasLineBreak ? LINE_BREAK_CODE : SPACING_CODE
      output[length++] = SPACE
    }
    if (IS_WORD_BYTE[byte]) {
      const start = at
      while (at < end && IS_WORD_BYTE[input[at]!]) output[length++] = LOWER_CASE[input[at++]!]!
      output[length++] = SPACE
      output[length++] = ENDING_MARK
      for (let from = at - 1; from >= start && from >= at - MAX_ENDING_BYTES; from--) {
        // Reversed multi-byte characters would be invalid UTF-8, so their bytes are hashed to hex digits.
        output[length++] = input[from]! > 127 ? HEX_DIGITS[input[from]! & 15]! : LOWER_CASE[input[from]!]!
      }
    } else {
      output[length++] = byte
      at++
    }
    output[length++] = SPACE
  }
}

export function tokensOf(text: string): string[] {
  return tokenizeSource(Buffer.from(text)).toString().split(' ').slice(0, -1)
}

/** The distinct word tokens of the source. */
export function wordsOf(source: string): Set<string> {
  return new Set(normalize(source).match(/[\p{L}\p{N}_]+/gu))
}

/** Whether the token is a symbol or the mark for a gap. */
export function isSymbolToken(token: string): boolean {
  return /^(?:[^\w\x80-\uffff]|\$[ns])$/.test(token)
}

/** Must depend only on the two adjacent characters, so that a substring gives the same tokens as its source. */
function usualGap(before: number, after: number): number {
  if (IS_WORD_BYTE[before] && IS_WORD_BYTE[after]) return SPACE
  if (before === SEMICOLON || isBrace(before) || isBrace(after)) return LINE_BREAK
  return before === COMMA || isSpacedOperator(before) !== isSpacedOperator(after) ? SPACE : NO_GAP
}

function isBrace(byte: number): boolean {
  return byte === OPEN_BRACE || byte === CLOSE_BRACE
}

function isSpacedOperator(byte: number): boolean {
  return byte === EQUALS || byte === AMPERSAND || byte === BAR
}

/** Lower-cases the text and replaces every non-ASCII symbol with "?". */
function normalize(text: string): string {
  const lowerCase = text.toLowerCase()
  if (Buffer.byteLength(lowerCase) === lowerCase.length) return lowerCase
  // A sigma is lower-cased differently at the end of a word, and a search text can end anywhere.
  return lowerCase.replaceAll('ς', 'σ').replace(/[^\0-\x7f\p{L}\p{N}]/gu, '?')
}
