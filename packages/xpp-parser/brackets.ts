import type { LineStarts } from '@tarn-forge/common/line-starts'
import { K } from './kinds'
import type { Tokens } from './lexer'

/**
 * Matches brackets before parsing. This lets the parser distinguish a container from an attribute list without
 * backtracking, and report an error at the bracket that is actually unmatched.
 */
export class Brackets {
  /** For an opening bracket, the index of its closing token, or 0 if unmatched. Other entries are stale. */
  partners = new Int32Array(1024)
  /** The numbers of unmatched "{" and unmatched "}". */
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
          // Brackets that are still open inside the braces stay unmatched.
          let open = depth - 1
          while (open >= 0 && kinds[stack[open]!] !== K.brace_open) open--
          depth = Math.max(open, 0)
          if (open < 0) this.unopened++
          else partners[stack[open]!] = at
          break
        }
        default: {
          let open = depth - 1
          const lowest = Math.max(0, depth - MAX_MATCH_DISTANCE)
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

/** How many enclosing open brackets are searched for the partner of a ")" or "]". */
const MAX_MATCH_DISTANCE = 8

/** How many tokens before a "{" are searched for its keyword. In damaged text, a statement may never end. */
const MAX_HEADER_TOKENS = 200

interface OpenBrace {
  indent: number
  isClass: boolean
  isSwitch: boolean
  /** The numbers of "if" and "try" directly in this block that could still take an "else" or a "catch". */
  ifs: number
  tries: number
  /** Whether code follows the brace on its line, in which case the block should end on that line too. */
  isInline: boolean
  /** Whether the first line of the block is indented more than the brace; undefined until that line is reached. */
  isIndented?: boolean
  /** The first token of the block that is not indented more than the brace. The block should have ended before it. */
  outdented: number
}

/**
 * Locates missing and surplus "}" from the indentation. Counting braces alone would report a missing one at the end
 * of the text, far from where it belongs. Runs only when the braces are unbalanced.
 *
 * A missing "}" is inserted as a zero-width token; a surplus one becomes a `stray_brace`. Cases that the
 * indentation does not decide are left unchanged.
 */
export function repairBraces(tokens: Tokens, lines: LineStarts, text: string, brackets: Brackets): void {
  const { kinds, starts, firstOnLine, count } = tokens
  let { unclosed, unopened } = brackets
  const insertions: number[] = []
  // The first entry represents the top level, outside all braces.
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
    // A ";" in a "for" header does not end a statement, but the ":" of a case label does.
    if (kind === K.paren_open && at > headerEnd) headerEnd = brackets.partners[at]!
    const previous = kinds[at - 1]!
    const isLabel = kinds[statement] === K.case || kinds[statement] === K.default
    const isBoundary =
      at === 0 || (at > headerEnd && (boundaries.has(previous) || (isLabel && previous === K.colon)))
    if (isBoundary) statement = at
    if (kind === K.brace_open) {
      const line = firstOnLine[at] ? at : statement
      const indent = indentation(text, lines, starts[line]!)
      const header = kinds.subarray(Math.max(statement, at - MAX_HEADER_TOKENS), at)
      block = openBrace(indent, firstOnLine[at + 1] === 0, header)
      open.push(block)
    } else if (kind === K.brace_close) {
      const indent = firstOnLine[at] ? indentation(text, lines, starts[at]!) : undefined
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
      // An "else" or "catch" without a matching "if" or "try" in its block means that the block has ended.
      const isOrphan =
        (kind === K.else && block.ifs <= 0) || ((kind === K.catch || kind === K.finally) && block.tries === 0)
      if (isOrphan && open.length > 1) closeBefore(at)
      if (kind === K.if) block.ifs++
      if (kind === K.else) block.ifs--
      if (kind === K.try) block.tries++
      if (firstOnLine[at] && isBoundary && !block.outdented && !isOftenUnindented(kind, block)) {
        // One extra column does not count as indentation: it is what remains when "} while" loses its brace.
        const isDeeper = indentation(text, lines, starts[at]!) > block.indent + 1
        block.isIndented ??= isDeeper
        if (!isDeeper && block.isInline) closeBefore(at)
        else if (!isDeeper) block.outdented = at
      }
    }
  }
  // Blocks that are still open end at their first outdented line, if any, and otherwise at the end of the text.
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

/** Tokens after which a statement or a member begins. */
const boundaries = new Set<K>([K.semicolon, K.brace_open, K.brace_close, K.macro_name])

/** Macros and case labels are often written at the indentation of the enclosing braces. */
function isOftenUnindented(kind: K, { isSwitch }: OpenBrace): boolean {
  return kind === K.macro_name || (isSwitch && (kind === K.case || kind === K.default))
}

const TAB = 4

/** Returns the indentation, in columns, of the line that contains the offset. */
export function indentation(text: string, lines: LineStarts, offset: number): number {
  const start = lines.startOf(lines.lineAt(offset))
  let end = start
  while (end < offset && ' \t\ufeff\u00a0'.includes(text[end]!)) end++
  return columnBetween(text, start, end)
}

/** Returns the width in columns of the text between two offsets on one line. */
export function columnBetween(text: string, start: number, end: number): number {
  let column = 0
  for (let at = start; at < end; at++) column += text[at] === '\t' ? TAB - (column % TAB) : 1
  return column
}

function insertClosingBraces(tokens: Tokens, positions: number[]): void {
  positions.sort((a, b) => a - b)
  while (tokens.count + positions.length >= tokens.kinds.length) tokens.grow()
  const { kinds, starts, ends, firstOnLine } = tokens
  let end = tokens.count + 1
  tokens.count += positions.length
  while (positions.length > 0) {
    // Shift the tokens from the last insertion point onwards, then insert the brace before them.
    const position = positions.pop()!
    const to = position + positions.length
    for (const column of [kinds, starts, ends, firstOnLine]) column.copyWithin(to + 1, position, end)
    end = position
    const previousEnd = ends[position - 1] ?? 0
    kinds[to] = K.brace_close
    starts[to] = previousEnd
    ends[to] = previousEnd
    firstOnLine[to] = 0
  }
}
