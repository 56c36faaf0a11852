import type { NameReference } from '../../../host/wizard/channels'
import { bridge } from '../../bridge'
import { warningIf } from './validation'
import type { FieldReference, ValidationIssue } from './wizard-definition'

/**
 * Returns a function that warns about names which the index doesn't know. A name counts as known until the index has
 * answered; `onAnswer` is then called. Each name is looked up once.
 */
export function createNameCheck(onAnswer: () => void) {
  const isKnown = new Map<string, boolean>()

  return (references: readonly FieldReference[]): ValidationIssue[] => {
    const given = references
      .filter(({ name, table }) => name.trim() && table?.trim() !== '')
      .map(({ fieldId, ...reference }) => ({ fieldId, reference, key: JSON.stringify(reference) }))
    const unasked = new Map(
      given.flatMap(({ key, reference }) => (isKnown.has(key) ? [] : [[key, reference]])),
    )
    if (unasked.size > 0) void lookUp(unasked)
    return given.flatMap(({ fieldId, key, reference }) =>
      unknownNameWarning(isKnown.get(key) === false, fieldId, reference.name.trim()),
    )
  }

  async function lookUp(references: Map<string, NameReference>) {
    for (const key of references.keys()) isKnown.set(key, true)
    // Without an index nothing can be said about the names.
    const found = await bridge.wizard.lookUp([...references.values()]).catch(() => null)
    if (!found) return
    for (const [index, key] of [...references.keys()].entries()) isKnown.set(key, found[index] !== null)
    onAnswer()
  }
}

export function unknownNameWarning(isUnknown: boolean, fieldId: string, name: string): ValidationIssue[] {
  return warningIf(
    isUnknown,
    fieldId,
    `"${name}" was not found in the index — it may be stale, or the element is new. Continuing with free text.`,
  )
}
