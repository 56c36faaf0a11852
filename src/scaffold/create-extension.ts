import { messageOf } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { showGeneratedElement, waitForIndex } from './generated-element'
import { missingReferenceOf, offerModelReference } from './model-reference-offer'

type ExtendedElement = Pick<IndexElementRow, 'name' | 'type' | 'file_path'>

const NAME_NUMBERS = ['', ...'123456789']

/** Generates an empty extension of a table or class in the project's model, offering a missing reference first. */
export async function createExtensionInActiveProject(
  element: ExtendedElement,
  { activeModel: projectModel }: { activeModel: string },
): Promise<void> {
  const suggestion = await bridge.modelRefs.suggest({ projectModel, elementFilePath: element.file_path })
  if (!suggestion.ok) {
    showToast(`extension precondition unavailable: ${suggestion.reason || 'unknown error'}`, 'error')
    return
  }
  const { elementModel, missing, addable } = suggestion
  try {
    if (missing.length === 0 && (await generateIfReferenced(element, projectModel))) return
    const reference = await offerModelReference({
      elementName: element.name,
      elementModel,
      projectModel,
      addable: missing.length === 0 || addable.length > 0,
    })
    if (reference !== 'stopped')
      await generateExtensionWithRetry(element, projectModel, reference === 'added')
  } catch (error) {
    showToast(`extension generation failed: ${messageOf(error)}`, 'error')
  }
}

/**
 * Returns false if the host asks for a reference. The suggestion counts the references of every model in the module,
 * while generating requires the model's own.
 */
async function generateIfReferenced(element: ExtendedElement, model: string): Promise<boolean> {
  try {
    await generateEmptyExtension(element, model)
    return true
  } catch (error) {
    if (missingReferenceOf(error)) return false
    throw error
  }
}

async function generateExtensionWithRetry(element: ExtendedElement, model: string, isReferenceNew: boolean) {
  try {
    await generateEmptyExtension(element, model)
  } catch (error) {
    if (!isReferenceNew || !missingReferenceOf(error)) throw error
    // The index hasn't read the changed descriptor yet.
    await waitForIndex()
    await generateEmptyExtension(element, model)
  }
}

async function generateEmptyExtension({ name, type }: ExtendedElement, model: string) {
  const isTable = type === 'AxTable'
  // The name of an extension class must end in "_Extension".
  const extensionName = await pickUniqueElementName((number) =>
    isTable ? `${name}.Extension${number}` : `${name}${number}_Extension`,
  )
  const { relPath } = await bridge.scaffold.generate({
    ...(isTable ? { kind: 'tableExtension', fields: [] } : { kind: 'classExtension' }),
    model,
    module: model,
    targetName: name,
    extensionName,
  })
  showToast(`wrote ${relPath}`)
  showGeneratedElement(relPath, model, 'Extensions')
}

/** Looks up each candidate by itself: a search for the element's name can have more hits than any limit. */
async function pickUniqueElementName(nameWith: (number: string) => string): Promise<string> {
  for (const name of NAME_NUMBERS.map(nameWith)) {
    // An exact match is listed first. If the lookup fails, the host still refuses to replace a file.
    const found = await bridge.aot.elements({ search: name, limit: 1 }).catch(() => null)
    if (!found?.elements.some((element) => sameName(element.name, name))) return name
  }
  return nameWith(`${Date.now() % 1000}`)
}
