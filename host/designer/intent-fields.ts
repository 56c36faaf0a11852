// Checks for the fields of a `DesignerIntent`. The engines check node ids, keys and names themselves.
import { refuse } from '@tarn-forge/common/ipc-result'
import type { SingleCommand } from '@tarn-forge/xml-metadata/designer/commands'
import type { PropertyValue } from '@tarn-forge/xml-metadata/designer/document'

export type UncheckedIntent = Record<string, unknown>

/** Whether the command sets the property that the intent names, and not one that only follows it. */
export function isEditedBy(intent: UncheckedIntent, command: SingleCommand): boolean {
  return command.type === 'set-property' && command.nodeId === intent.nodeId && command.key === intent.key
}

export function refuseIntentKind({ kind }: UncheckedIntent) {
  return refuse(`unknown intent kind "${kind}"`)
}

export function requireIndex(index: unknown): number {
  if (typeof index !== 'number' || !Number.isInteger(index))
    throw new Error('an index must be a whole number')
  return index
}

export function optionalIndex(index: unknown): number | undefined {
  return index == null ? undefined : requireIndex(index)
}

export function optionalValue(value: unknown): PropertyValue | undefined {
  if (value == null) return undefined
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') return value
  throw new Error('a property value must be a text, a number or a boolean')
}
