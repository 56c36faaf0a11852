import { modelFolder, sameName } from '@tarn-forge/common/model-rules'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import type { Field } from '../widgets/fields'
import { addSuggestions } from '../widgets/suggestion-field'

export interface ModelDestination {
  packageFolder: string
  modelFolder: string
  record: ModelRecord
}

/** Lists the folders of all models. */
export async function listDestinations(): Promise<ModelDestination[]> {
  const { models } = await bridge.models.list()
  return models.map((record) => {
    const { name, packageFolder } = record
    return { packageFolder, modelFolder: modelFolder(record, packageFolder) ?? name, record }
  })
}

/**
 * Suggests the package folders in one field, and in the other the model folders of the package that it names. If that
 * package has a single model, its folder is filled in.
 */
export function suggestFolders(
  packageField: Field<HTMLInputElement>,
  modelField: Field<HTMLInputElement>,
  destinations: Promise<readonly ModelDestination[]>,
): void {
  const [packages, folders] = [addSuggestions(packageField), addSuggestions(modelField)]
  void destinations.then(
    (known) => {
      const names = new Set(known.map(({ packageFolder }) => packageFolder))
      packages.set([...names].map((value) => ({ value })))
      const inPackage = () =>
        known.filter(({ packageFolder }) => sameName(packageFolder, packageField.control.value.trim()))
      const update = () =>
        folders.set(
          inPackage().map(({ modelFolder: value, record }) => ({ value, detail: record.displayName ?? '' })),
        )
      const fillIn = () => {
        const { control } = modelField
        const [only, ...others] = inPackage()
        if (!only || others.length > 0 || control.disabled) return
        control.value = only.modelFolder
        control.dispatchEvent(new Event('input', { bubbles: true }))
      }
      packageField.control.addEventListener('change', fillIn)
      if (document.activeElement !== packageField.control) fillIn()
      modelField.control.addEventListener('focus', update)
      update()
    },
    () => {
      // The folders can still be typed.
    },
  )
}
