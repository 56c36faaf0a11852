/*
 * Turns the host's answers about names into warnings, and keeps those answers for as long as the
 * returned function lives. Each call responds at once from what is stored and starts one lookup
 * for the rest.
 */
import type { NameReference } from '../../../host/wizard/channels'
import { bridge } from '../../bridge'
import { warningIf } from './validation'
import type { FieldReference, ValidationIssue } from './wizard-definition'

/**
 * Returns a function that warns about names which the index doesn't know. A name counts as known until the index has
 * answered; `onAnswer` is then called. Each name is looked up once.
 */
export function createNameCheck(onAnswer: () => void) {
  const results = new Map<string, 'known' | 'unknown' | 'unchecked'>()

  return (references: readonly FieldReference[]): ValidationIssue[] => {
    // The field id stays out of the key, so two inputs with the same reference share an answer. A
    // blank `table` drops the reference, an absent one doesn't.
    const given = references
      .filter(({ name, table }) => name.trim() && table?.trim() !== '')
      .map(({ fieldId, uncheckedWarning = '', ...reference }) => ({
        fieldId,
        uncheckedWarning,
        reference,
        key: JSON.stringify(reference),
      }))
    const unasked = new Map(
      given.flatMap(({ key, reference }) => (results.has(key) ? [] : [[key, reference]])),
    )
    if (unasked.size > 0) void lookUp(unasked)
    return given.flatMap(({ fieldId, key, reference, uncheckedWarning }) => [
      ...unknownNameWarning(results.get(key) === 'unknown', fieldId, reference.name.trim()),
      ...warningIf(uncheckedWarning !== '' && results.get(key) === 'unchecked', fieldId, uncheckedWarning),
    ])
  }

  async function lookUp(references: Map<string, NameReference>) {
    // Runs before the first `await`, so the caller already reads "known" and later calls don't ask
    // again.
    for (const key of references.keys()) results.set(key, 'known')
    const found = await bridge.wizard.lookUp([...references.values()]).catch(() => null)
    // Answers are matched to keys by position. A failed call marks the whole batch "unchecked",
    // which also counts as asked.
    for (const [index, key] of [...references.keys()].entries())
      results.set(key, found ? (found[index] === null ? 'unknown' : 'known') : 'unchecked')
    onAnswer()
  }
}

function unknownNameWarning(isUnknown: boolean, fieldId: string, name: string): ValidationIssue[] {
  return warningIf(
    isUnknown,
    fieldId,
    `"${name}" was not found in the index — it may be stale, or the element is new. Continuing with free text.`,
  )
}
