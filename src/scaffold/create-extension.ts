/*
 * Creates an empty extension of a table or class in three steps: ask which model references are
 * missing, offer to add them, then generate the file and show it. A failed check or a declined
 * offer ends the work before anything is generated. Errors thrown while generating become a toast.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ContextBridge } from '../../host/bridge/channels'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { showGeneratedElement } from './generated-element'
import { generateWithReferences, offerModelReference } from './model-reference-offer'

type ExtendedElement = Pick<IndexElementRow, 'name' | 'type' | 'file_path'>

/** Generates an empty extension of a table or class in the project's model, offering a missing reference first. */
export async function createExtensionInActiveProject(
  element: ExtendedElement,
  { activeModel: model }: { activeModel: string },
  context = bridge.currentContext(),
): Promise<void> {
  const suggestion = await bridge.modelRefs.suggest({
    projectModel: model,
    elementFilePath: element.file_path,
  })
  if (!suggestion.ok) {
    showToast(`extension precondition unavailable: ${suggestion.reason || 'unknown error'}`, 'error')
    return
  }
  const { elementModel, missing, addable } = suggestion
  if (missing.length > 0) {
    const input = { elementName: element.name, elementModel, model, addable: addable.length > 0 }
    if (!(await offerModelReference(context, input))) return
  }
  try {
    // `added` names the element's model only if a reference was missing, which means that the
    // offer above was accepted.
    await generateWithReferences(context, () => generateEmptyExtension(context, element, model), {
      added: missing.length > 0 ? elementModel : undefined,
    })
  } catch (error) {
    showToast(`extension generation failed: ${messageOf(error)}`, 'error')
  }
}

async function generateEmptyExtension(
  context: ContextBridge,
  { name, type }: ExtendedElement,
  model: string,
) {
  // Any type other than `AxTable` is generated as a class extension, so callers must pass nothing
  // but tables and classes.
  const isTable = type === 'AxTable'
  const { relPath } = await context.scaffold.generate({
    ...(isTable ? { kind: 'tableExtension', fields: [] } : { kind: 'classExtension' }),
    model,
    module: model,
    targetName: name,
  })
  showToast(`wrote ${relPath}`)
  showGeneratedElement(context, relPath, 'Extensions')
}
