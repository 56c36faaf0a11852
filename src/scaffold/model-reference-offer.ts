import type { CodedError } from '@tarn-forge/common/coded-error'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { ContextBridge } from '../../host/bridge/channels'
import type { MissingReference, MissingReferenceCode } from '../../host/scaffold/channels'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { type ModelReferenceCardInput, showModelReferenceCard } from './model-reference-card'

/** Returns the reference that the host asked for when it refused to extend an element, or undefined. */
export function missingReferenceOf(error: unknown): MissingReference | undefined {
  const code: MissingReferenceCode = 'missing-reference'
  return errorCode(error) === code ? ((error as CodedError).details as MissingReference) : undefined
}

/** Shows the card and adds the reference if the user accepts. "stopped" means canceled or failed. */
export async function offerModelReference(
  { models }: ContextBridge,
  input: ModelReferenceCardInput,
): Promise<'added' | 'skipped' | 'stopped'> {
  const outcome = await showModelReferenceCard(input)
  if (outcome !== 'accept') return outcome === 'proceed' ? 'skipped' : 'stopped'

  const { projectModel, elementModel } = input
  const result = await models
    .addReference(projectModel, elementModel)
    .catch((error: unknown) => refuse(messageOf(error)))
  if (!result.ok) {
    showToast(`reference not added: ${result.reason || 'unknown error'}`, 'error')
    return 'stopped'
  }
  showToast(
    'already' in result
      ? `${projectModel} already references ${elementModel}`
      : `reference added; future builds of ${projectModel} order after ${elementModel}`,
  )
  return 'added'
}

/**
 * Offers the reference that a failure asks for, if a project selects the model. Returns true if it ran `retry`;
 * otherwise the caller still has to report the failure.
 */
export async function offerModelReferenceAfterFailure(
  shown: ContextBridge,
  failure: unknown,
  retry: () => Promise<void>,
): Promise<boolean> {
  const missing = missingReferenceOf(failure)
  if (!missing) return false
  const anchor = await bridge.activeModel.get().catch(() => null)
  if (anchor?.source !== 'project' || !anchor.activeModel) return false

  const input = { ...missing, projectModel: anchor.activeModel, addable: true }
  if ((await offerModelReference(shown, input)) === 'stopped') return false
  await retry()
  return true
}
