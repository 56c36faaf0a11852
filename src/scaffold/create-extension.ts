import { messageOf } from '@tarn-forge/common/ipc-result'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ContextBridge } from '../../host/bridge/channels'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { showGeneratedElement, waitForIndex } from './generated-element'
import { missingReferenceOf, offerModelReference } from './model-reference-offer'

type ExtendedElement = Pick<IndexElementRow, 'name' | 'type' | 'file_path'>

/** Generates an empty extension of a table or class in the project's model, offering a missing reference first. */
export async function createExtensionInActiveProject(
  element: ExtendedElement,
  { activeModel: projectModel }: { activeModel: string },
  shown = bridge.asShown(),
): Promise<void> {
  const suggestion = await bridge.modelRefs.suggest({ projectModel, elementFilePath: element.file_path })
  if (!suggestion.ok) {
    showToast(`extension precondition unavailable: ${suggestion.reason || 'unknown error'}`, 'error')
    return
  }
  const { elementModel, missing, addable } = suggestion
  try {
    if (missing.length === 0 && (await generateIfReferenced(shown, element, projectModel))) return
    const reference = await offerModelReference(shown, {
      elementName: element.name,
      elementModel,
      projectModel,
      addable: missing.length === 0 || addable.length > 0,
    })
    if (reference !== 'stopped')
      await generateExtensionWithRetry(shown, element, projectModel, reference === 'added')
  } catch (error) {
    showToast(`extension generation failed: ${messageOf(error)}`, 'error')
  }
}

/**
 * Returns false if the host asks for a reference. The suggestion counts the references of every model in the module,
 * while generating requires the model's own.
 */
async function generateIfReferenced(
  shown: ContextBridge,
  element: ExtendedElement,
  model: string,
): Promise<boolean> {
  try {
    await generateEmptyExtension(shown, element, model)
    return true
  } catch (error) {
    if (missingReferenceOf(error)) return false
    throw error
  }
}

async function generateExtensionWithRetry(
  shown: ContextBridge,
  element: ExtendedElement,
  model: string,
  isReferenceNew: boolean,
) {
  try {
    await generateEmptyExtension(shown, element, model)
  } catch (error) {
    if (!isReferenceNew || !missingReferenceOf(error)) throw error
    // The index hasn't read the changed descriptor yet.
    await waitForIndex()
    await generateEmptyExtension(shown, element, model)
  }
}

async function generateEmptyExtension(shown: ContextBridge, { name, type }: ExtendedElement, model: string) {
  const isTable = type === 'AxTable'
  const { relPath } = await shown.scaffold.generate({
    ...(isTable ? { kind: 'tableExtension', fields: [] } : { kind: 'classExtension' }),
    model,
    module: model,
    targetName: name,
  })
  showToast(`wrote ${relPath}`)
  showGeneratedElement(shown, relPath, 'Extensions')
}
