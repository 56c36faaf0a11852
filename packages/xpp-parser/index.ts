import { XppParser } from './declarations'
import type { XppTree } from './tree'

export type { Position } from '@tarn-forge/common/line-starts'
export type { FieldName, NodeType } from './kinds'
export { XppNode, XppTree } from './tree'

const parser = new XppParser()

/**
 * Parses any text: a whole class, a class header, a single method or bare statements. Never throws. Syntax errors
 * become ERROR nodes around unexpected text, and zero-width missing nodes where something was expected.
 */
export function parseXpp(text: string): XppTree {
  return parser.parse(text)
}
