import { isWord, K } from './kinds'
import type { Tokens } from './lexer'

/**
 * Whether the text is the body of a macro: code with placeholders such as `where %1.RecId == %2`, the tail of a
 * statement, or a list of names. Such text is valid X++ only once it is expanded into a statement.
 */
export function isMacroText({ kinds, starts, ends, count }: Tokens): boolean {
  let hasPlaceholder = false
  let hasComma = false
  let isList = true
  let previous = K.semicolon
  for (let at = 0; at < count; at++) {
    const kind = kinds[at]!
    if (kind === K.class || kind === K.interface) return false
    const isPlaceholder =
      kind === K.percent && kinds[at + 1] === K.integer_literal && starts[at + 1] === ends[at]
    // After a value, "%" is the remainder operator: total %2.
    hasPlaceholder ||= isPlaceholder && !values.has(previous)
    hasComma ||= kind === K.comma
    isList &&= isWord(kind) ? !isWord(previous) : kind === K.comma || kind === K.dot
    previous = kind
  }
  return hasPlaceholder || (hasComma && isList) || continuations.has(kinds[0]!)
}

/** Tokens that can continue a statement but not begin one. */
const continuations = new Set<K>([
  ...[K.and_and, K.or_or, K.comma],
  ...[K.join, K.exists, K.notexists, K.outer, K.where],
])

const values = new Set<K>([
  ...[K.identifier, K.macro_name, K.integer_literal, K.real_literal],
  ...[K.paren_close, K.bracket_close],
])
