/*
 * Checks the model, module, name and type of a form that may be half empty, and answers with an
 * optional message for each problem, so an empty object means there is nothing to report. Name
 * clashes are looked up first, then folders, and the results are merged into one object. A failed
 * folder search becomes a message here, while a failed name search rejects the whole check.
 */
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import { findModelFolder, findPackageFolder, type UnknownFolderCode } from '../models/destination'
import { otherVariantMessage, takenNameMessage } from '../scaffold/taken-names'
import type { BasicsProblems } from './channels'
import { writableModelGate } from './model-folders'
import { microsoftModelMessage, type PlanDeps } from './wizard-plan'

/** Finds out early what a preview would refuse. */
export async function checkBasics(
  value: unknown,
  { getAotRoot, findNamesake, omitPrebuilt }: Pick<PlanDeps, 'getAotRoot' | 'findNamesake' | 'omitPrebuilt'>,
): Promise<BasicsProblems> {
  const basics = fieldsOf(value)
  const [model = '', module = '', name = '', type = ''] = ['model', 'module', 'name', 'type'].map((key) =>
    optionalString(basics[key])?.trim(),
  )
  const namesake = name ? await findNamesake({ type, name, model: module }) : undefined
  // Runs only when the search with a model found nothing, so `name` and `nameWarning` are never
  // both set.
  const variant = name && !namesake ? await findNamesake({ type, name }) : undefined
  return {
    // The developer is still filling in the form, so don't ask.
    ...(model && (await checkFolders(getAotRoot(), model, module, (packages) => omitPrebuilt(packages)))),
    ...(namesake && { name: takenNameMessage(namesake) }),
    ...(variant && { nameWarning: otherVariantMessage(variant) }),
  }
}

async function checkFolders(
  root: string,
  model: string,
  module: string,
  omitPrebuilt: OmitPrebuilt,
): Promise<BasicsProblems> {
  try {
    if (!module) findPackageFolder(root, model)
    else {
      const { packageFolder, modelFolder } = await findModelFolder(root, model, module, omitPrebuilt)
      if (!(await writableModelGate(root, packageFolder, modelFolder)))
        return { model: microsoftModelMessage(model) }
    }
    return {}
  } catch (error) {
    // Only this code puts the message on the module field. Other failures, such as a missing
    // package folder, go to the model field.
    const code: UnknownFolderCode = 'unknown-model'
    return { [errorCode(error) === code ? 'module' : 'model']: messageOf(error) }
  }
}
