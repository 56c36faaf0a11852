import type { LineStarts } from '@tarn-forge/common/line-starts'
import { K } from './kinds'
import type { Tokens } from './lexer'

/**
 * Which bracket closes which. Knowing it ahead lets the parser tell a container from an attribute at once, and
 * gives a mistake its place: a "(" without a partner is the one to complain about.
 */
export class Brackets {
  /** For an opening bracket, the index of the token that closes it; 0 where none does. Other entries are stale. */
  partners = new Int32Array(1024)
  /** How many "{" nothing closes, and how many "}" close nothing. */
  unclosed = 0
  unopened = 0

  private stack = new Int32Array(64)

  match({ kinds, count }: Tokens): void {
    if (this.partners.length < count) this.partners = new Int32Array(kinds.length)
    const { partners } = this
    let { stack } = this
    let depth = 0
    this.unclosed = 0
    this.unopened = 0
    for (let at = 0; at < count; at++) {
      const kind = kinds[at]!
      if (kind < K.brace_open || kind > K.bracket_close) continue
      switch (kind) {
        case K.brace_open:
        case K.paren_open:
        case K.bracket_open:
          partners[at] = 0
          if (depth === stack.length) {
            stack = new Int32Array(depth * 2)
            stack.set(this.stack)
            this.stack = stack
          }
          stack[depth++] = at
          break
        case K.brace_close: {
          // Whatever is still open inside the braces stays without a partner.
          let open = depth - 1
          while (open >= 0 && kinds[stack[open]!] !== K.brace_open) open--
          depth = Math.max(open, 0)
          if (open < 0) this.unopened++
          else partners[stack[open]!] = at
          break
        }
        default: {
          let open = depth - 1
          const lowest = Math.max(0, depth - NEAR)
          while (open >= lowest && kinds[stack[open]!] !== kind - 1 && kinds[stack[open]!] !== K.brace_open)
            open--
          if (open >= lowest && kinds[stack[open]!] === kind - 1) {
            partners[stack[open]!] = at
            depth = open
          }
        }
      }
    }
    while (depth > 0) if (kinds[stack[--depth]!] === K.brace_open) this.unclosed++
  }
}

/** How many open brackets a stray ")" or "]" is held against. */
const NEAR = 8

interface OpenBrace {
  indent: number
  isClass: boolean
  isSwitch: boolean
  /** How many "if" and "try" directly inside could still take an "else", or a "catch". */
  ifs: number
  tries: number
  /** Whether the line goes on behind the brace, so that the block should end on it too. */
  isInline: boolean
  /** Whether the first line inside stands deeper than the brace; undefined before that line. */
  isIndented?: boolean
  /** The first token inside that stands no deeper than the brace: before it, the block should have ended. */
  outdented: number
}

/**
 * Finds the blocks whose "}" is missing, and the "}" too many, by the indentation of the lines. Where only the
 * count of braces were known, a missing one would show at the end of the text, far from its place.
 *
 * A "}" that is missing goes in as a token of no width; one too many becomes a `stray_brace`. What indentation
 * doesn't tell stays as it is.
 */
export function repairBraces(tokens: Tokens, lines: LineStarts, text: string, brackets: Brackets): void {
  const { kinds, starts, freshLines, count } = tokens
  let { unclosed, unopened } = brackets
  const insertions: number[] = []
  // The first entry stands for the text outside all braces.
  const open = [openBrace(-1, false)]
  let block = open[0]!
  let statement = 0
  let headerEnd = 0

  function closeBefore(token: number): void {
    insertions.push(token)
    unclosed--
    open.pop()
    block = open[open.length - 1]!
  }

  for (let at = 0; at < count; at++) {
    const kind = kinds[at]!
    // The ";" in the header of a "for" ends nothing, but the ":" of a label does.
    if (kind === K.paren_open && at > headerEnd) headerEnd = brackets.partners[at]!
    const previous = kinds[at - 1]!
    const isLabel = kinds[statement] === K.case || kinds[statement] === K.default
    const isBoundary =
      at === 0 || (at > headerEnd && (boundaries.has(previous) || (isLabel && previous === K.colon)))
    if (isBoundary) statement = at
    if (kind === K.brace_open) {
      const line = freshLines[at] ? at : statement
      const indent = indentation(text, lines, starts[line]!)
      block = openBrace(indent, freshLines[at + 1] === 0, kinds.subarray(statement, at))
      open.push(block)
    } else if (kind === K.brace_close) {
      const indent = freshLines[at] ? indentation(text, lines, starts[at]!) : undefined
      if (indent !== undefined) {
        while (unclosed > 0 && open.length > 2 && block.indent > indent) closeBefore(block.outdented || at)
      }
      if (open.length === 1 || (unopened > 0 && indent !== undefined && block.indent < indent)) {
        kinds[at] = K.stray_brace
        unopened--
      } else {
        open.pop()
        block = open[open.length - 1]!
      }
    } else if (unclosed > 0) {
      // An "else" or "catch" with nothing before it in its block belongs behind that block.
      const isOrphan =
        (kind === K.else && block.ifs <= 0) || ((kind === K.catch || kind === K.finally) && block.tries === 0)
      if (isOrphan && open.length > 1) closeBefore(at)
      if (kind === K.if) block.ifs++
      if (kind === K.else) block.ifs--
      if (kind === K.try) block.tries++
      if (freshLines[at] && isBoundary && !block.outdented && !isFlush(kind, block)) {
        // One column is no indentation: it is left over where "} while" lost its brace.
        const isDeeper = indentation(text, lines, starts[at]!) > block.indent + 1
        block.isIndented ??= isDeeper
        if (!isDeeper && block.isInline) closeBefore(at)
        else if (!isDeeper) block.outdented = at
      }
    }
  }
  // What is still open ends with the text, unless its lines tell better.
  for (const { isClass, isIndented, outdented } of open) {
    if (unclosed > 0 && !isClass && isIndented && outdented) {
      insertions.push(outdented)
      unclosed--
    }
  }
  if (insertions.length > 0) insertClosingBraces(tokens, insertions)
}

function openBrace(indent: number, isInline: boolean, header = new Uint8Array()): OpenBrace {
  return {
    indent,
    isInline,
    isClass: header.includes(K.class) || header.includes(K.interface),
    isSwitch: header.includes(K.switch),
    ifs: 0,
    tries: 0,
    outdented: 0,
  }
}

/** After these a statement or a member begins. */
const boundaries = new Set<K>([K.semicolon, K.brace_open, K.brace_close, K.macro_name])

/** What often stands as far left as the braces around it. */
function isFlush(kind: K, { isSwitch }: OpenBrace): boolean {
  return kind === K.macro_name || (isSwitch && (kind === K.case || kind === K.default))
}

const TAB = 4

/** The column at which the text of the offset's line begins. */
export function indentation(text: string, lines: LineStarts, offset: number): number {
  const start = lines.startOf(lines.lineAt(offset))
  let end = start
  while (end < offset && ' \t\ufeff\u00a0'.includes(text[end]!)) end++
  return columnBetween(text, start, end)
}

/** How many columns the text between two offsets of one line takes. */
export function columnBetween(text: string, start: number, end: number): number {
  let column = 0
  for (let at = start; at < end; at++) column += text[at] === '\t' ? TAB - (column % TAB) : 1
  return column
}

function insertClosingBraces(tokens: Tokens, places: number[]): void {
  places.sort((a, b) => a - b)
  const end = tokens.count
  while (end + places.length >= tokens.kinds.length) tokens.grow()
  const { kinds, starts, ends, freshLines } = tokens
  let from = end
  let to = end + places.length
  tokens.count = to
  while (places.length > 0) {
    // Everything from the last place on moves up, then its brace goes in before it.
    const place = places.pop()!
    for (; from >= place; from--, to--) {
      kinds[to] = kinds[from]!
      starts[to] = starts[from]!
      ends[to] = ends[from]!
      freshLines[to] = freshLines[from]!
    }
    const previousEnd = ends[place - 1] ?? 0
    kinds[to] = K.brace_close
    starts[to] = previousEnd
    ends[to] = previousEnd
    freshLines[to] = 0
    to--
  }
}
