import { XppParser } from './declarations'
import type { MacroDefinitions } from './macro-definitions'
import type { XppTree } from './tree'

export type { Position } from '@tarn-forge/common/line-starts'
export { type DeclaredVariable, declaredVariables } from './declared-variables'
export type { FieldName, NodeType } from './kinds'
export { definedMacro, type MacroDefinitions, macroDefinitions } from './macro-definitions'
export { XppNode, XppTree } from './tree'

const parser = new XppParser()

/**
 * Parses any text: a whole class, a class header, a single method or bare statements. Never throws. Syntax errors
 * become ERROR nodes around unexpected text, and zero-width missing nodes where something was expected.
 *
 * Macros are not expanded, and an unknown one may hold any text. `outerMacros` describes those that are defined
 * elsewhere, so that fewer errors have to be attributed to them.
 */
export function parseXpp(text: string, outerMacros?: MacroDefinitions): XppTree {
  return parser.parse(text, outerMacros)
}
