import type { CodedError } from '@tarn-forge/common/coded-error'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { ContextBridge } from '../../host/bridge/channels'
import type { MissingReference, MissingReferenceCode } from '../../host/scaffold/channels'
import { showToast } from '../toast/toast'
import { waitForIndex } from './generated-element'
import { type ModelReferenceCardInput, showModelReferenceCard } from './model-reference-card'

/** Shows the card and adds the reference if the user accepts. Returns whether the model has it now. */
export async function offerModelReference(
  { models }: ContextBridge,
  input: ModelReferenceCardInput,
): Promise<boolean> {
  if (!(await showModelReferenceCard(input))) return false

  const { model, elementModel } = input
  const result = await models
    .addReference(model, elementModel)
    .catch((error: unknown) => refuse(messageOf(error)))
  if (!result.ok) {
    showToast(`reference not added: ${result.reason || 'unknown error'}`, 'error')
    return false
  }
  showToast(
    'already' in result
      ? `${model} already references ${elementModel}`
      : `reference added; future builds of ${model} order after ${elementModel}`,
  )
  return true
}

/**
 * Runs the work, and again after each missing reference that the user adds. `missingIn` finds it in a result, and `added`
 * is the model that has been referenced a moment ago.
 */
export async function runWithReferences<T>(
  context: ContextBridge,
  run: () => Promise<T>,
  missingIn: (result: T) => MissingReference | undefined,
  added?: string,
): Promise<T> {
  for (;;) {
    let result = await run()
    if (added !== undefined && missingIn(result)?.elementModel === added) {
      // The index hasn't read the changed descriptor yet.
      await waitForIndex()
      result = await run()
    }
    const missing = missingIn(result)
    if (!missing || missing.elementModel === added) return result
    if (!(await offerModelReference(context, { ...missing, addable: true }))) return result
    added = missing.elementModel
  }
}

/** Like `runWithReferences`, for work that rejects. While `canAsk` returns false, nothing is offered. */
export async function generateWithReferences<T>(
  context: ContextBridge,
  generate: () => Promise<T>,
  { added, canAsk = () => true }: { added?: string; canAsk?(): boolean } = {},
): Promise<T> {
  const outcome = await runWithReferences(
    context,
    async () => (await Promise.allSettled([generate()]))[0],
    (result) => (result.status === 'rejected' && canAsk() ? missingReferenceOf(result.reason) : undefined),
    added,
  )
  if (outcome.status === 'rejected') throw outcome.reason
  return outcome.value
}

/** Returns the reference that the host asked for when it refused to extend an element, or undefined. */
function missingReferenceOf(error: unknown): MissingReference | undefined {
  const code: MissingReferenceCode = 'missing-reference'
  return errorCode(error) === code ? ((error as CodedError).details as MissingReference) : undefined
}
