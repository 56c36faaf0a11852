import { XppParser } from './declarations'
import type { XppTree } from './tree'

export type { Position } from '@tarn-forge/common/line-starts'
export type { FieldName, NodeType } from './kinds'
export { XppNode, XppTree } from './tree'

const parser = new XppParser()

/**
 * The syntax tree of any text: a whole class with its methods, a class header alone, a single method, or bare
 * statements. It never throws. Mistakes are ERROR nodes around text that fits nothing, and missing nodes of no
 * width where something should stand.
 */
export function parseXpp(text: string): XppTree {
  return parser.parse(text)
}
