import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { type ModelReferenceCardInput, showModelReferenceCard } from './model-reference-card'

/** Matches the host's refusal of an element that the active model can't reach. */
export const MISSING_REFERENCE = /does not reference model "([^"]+)" of element "([^"]+)"/

/** Shows the card and adds the reference if the user accepts. "stopped" means canceled or failed. */
export async function offerModelReference(
  input: ModelReferenceCardInput,
): Promise<'added' | 'skipped' | 'stopped'> {
  const outcome = await showModelReferenceCard(input)
  if (outcome !== 'accept') return outcome === 'proceed' ? 'skipped' : 'stopped'

  const { projectModel, elementModel } = input
  const result = await bridge.models
    .addReference(projectModel, elementModel)
    .catch((error) => refuse(messageOf(error)))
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
  message: string,
  retry: () => Promise<void>,
): Promise<boolean> {
  const [, elementModel, elementName] = MISSING_REFERENCE.exec(message) ?? []
  if (!elementModel || !elementName) return false
  const anchor = await bridge.activeModel.get().catch(() => null)
  if (anchor?.source !== 'project' || !anchor.activeModel) return false

  const input = { elementName, elementModel, projectModel: anchor.activeModel, addable: true }
  if ((await offerModelReference(input)) === 'stopped') return false
  await retry()
  return true
}
