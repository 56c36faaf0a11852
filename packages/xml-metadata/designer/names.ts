import { refuse } from '@tarn-forge/common/ipc-result'
import { accept, type DesignerResult } from './result'

export const IDENTIFIER_PATTERN = /^[A-Za-z_][A-Za-z0-9_]*$/

/** Tells whether another node has this name. Names are compared in lower case, and that is what it receives. */
export type IsNameTaken = (lowerCaseName: string) => boolean

/** A node whose name differs from the one in the file, or that was deleted and has no new name. */
export interface RenamedNode {
  nodeId: string
  nodeType?: string
  oldName: string
  newName?: string
}

/** Accepts a value as a node's new name if it is an identifier that no other node has. */
export function checkName(value: unknown, isTaken: IsNameTaken): DesignerResult<string> {
  if (typeof value !== 'string' || !IDENTIFIER_PATTERN.test(value)) {
    return refuse(`"${value ?? ''}" is not a valid X++ identifier`)
  }
  return isTaken(value.toLowerCase()) ? refuse(`duplicate name "${value}"`) : accept(value)
}

/** Returns the first free name of `base`, `base1`, `base2`, … */
export function uniqueName(base: string, isTaken: IsNameTaken): string {
  let name = base
  for (let suffix = 1; isTaken(name.toLowerCase()); suffix++) name = `${base}${suffix}`
  return name
}
