import { hasTrait, K, Trait } from './kinds'
import { Tokens, tokenize } from './lexer'

export interface DeclaredVariable {
  type: string
  name: string
  start: number
  /** The end of the block, loop or function that the variable belongs to. */
  end: number
}

/** What precedes the type of a variable or parameter. A dot is that of a .NET name. */
const BEFORE_TYPE = new Set<K>([
  ...[K.semicolon, K.brace_open, K.brace_close, K.paren_open, K.comma, K.dot, K.colon, K.bracket_close],
  ...[K.const, K.readonly, K.byref, K.static, K.internal, K.private, K.protected, K.public],
])
const AFTER_NAME = new Set<K>([K.semicolon, K.comma, K.equals, K.paren_close, K.bracket_open])

interface Scope {
  variables: DeclaredVariable[]
  isBlock: boolean
  /** The type that the variables after a comma have. Each parameter has a type of its own. */
  type: string | null
}

const tokens = new Tokens()

/**
 * Returns the variables and parameters with a named type in the text of a method, in order. Since it reads only the
 * tokens, it is much faster than parsing, but can miss a variable in unusual code.
 */
export function declaredVariables(text: string): DeclaredVariable[] {
  tokenize(text, tokens)
  const { count, kinds, starts, ends, trivia } = tokens
  // The code after a comment or macro without an end can be read in different ways.
  if (trivia.some(({ missing }) => missing !== undefined)) return []
  const found: DeclaredVariable[] = []
  const scopes: Scope[] = [{ variables: [], isBlock: true, type: null }]
  /** Those between the brackets that have just been closed. If a block follows, they belong to it. */
  let parameters: DeclaredVariable[] = []

  const isVariable = (at: number) => hasTrait(kinds[at]!, Trait.name) && AFTER_NAME.has(kinds[at + 1]!)

  function declare(scope: Scope, type: string, at: number) {
    const name = text.slice(starts[at], ends[at])
    const variable = { type, name, start: starts[at]!, end: text.length }
    found.push(variable)
    scope.variables.push(variable)
    if (scope.isBlock) scope.type = type
  }

  for (let at = 0; at < count; at++) {
    const kind = kinds[at]!
    const scope = scopes.at(-1)!
    const closed = parameters
    parameters = []
    if (kind === K.brace_open) scopes.push({ variables: closed, isBlock: true, type: null })
    else if (kind === K.paren_open) scopes.push({ variables: [], isBlock: false, type: null })
    else if (kind === K.brace_close || kind === K.paren_close) {
      for (const variable of scope.variables) variable.end = ends[at]!
      if (scopes.length > 1) scopes.pop()
      if (kind === K.paren_close) parameters = scope.variables
    } else if (kind === K.semicolon) scope.type = null
    else if (kind === K.comma && scope.type !== null && isVariable(at + 1)) declare(scope, scope.type, at + 1)
    else if (kind === K.identifier && isVariable(at + 1) && (at === 0 || BEFORE_TYPE.has(kinds[at - 1]!)))
      declare(scope, text.slice(starts[at], ends[at]), at + 1)
  }
  return found
}
