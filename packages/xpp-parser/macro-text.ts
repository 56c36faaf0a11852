import { isWord, K } from './kinds'
import type { Tokens } from './lexer'

/**
 * Whether the text is what a macro holds: a piece of code with placeholders, as in `where %1.RecId == %2`, the rest
 * of a statement, or a list of names. It goes into statements elsewhere, and only there it is X++.
 */
export function isMacroText({ kinds, starts, ends, count }: Tokens): boolean {
  let hasPlaceholder = false
  let hasComma = false
  let isList = true
  for (let at = 0; at < count; at++) {
    const kind = kinds[at]!
    if (kind === K.class || kind === K.interface) return false
    const isPlaceholder =
      kind === K.percent && kinds[at + 1] === K.integer_literal && starts[at + 1] === ends[at]
    // Behind a value it is the remainder of a division: total %2.
    hasPlaceholder ||= isPlaceholder && !values.has(kinds[at - 1]!)
    hasComma ||= kind === K.comma
    isList &&= isWord(kind) ? at === 0 || !isWord(kinds[at - 1]!) : kind === K.comma || kind === K.dot
  }
  return hasPlaceholder || (hasComma && isList) || continuations.has(kinds[0]!)
}

/** What goes on with a statement, and begins none. */
const continuations = new Set<K>([
  ...[K.and_and, K.or_or, K.comma],
  ...[K.join, K.exists, K.notexists, K.outer, K.where],
])

const values = new Set<K>([
  ...[K.identifier, K.macro_name, K.integer_literal, K.real_literal],
  ...[K.paren_close, K.bracket_close],
])
