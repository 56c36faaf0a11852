import { includesName, isOwnModel, modelFolder, sameName } from '@tarn-forge/common/model-rules'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import { onEditEnd } from '../dom/is-leaving'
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

/** Returns the model that has these folders. */
export function findDestination(
  destinations: readonly ModelDestination[],
  packageName: string,
  folder: string,
): ModelDestination | undefined {
  return destinations.find(
    ({ packageFolder, modelFolder }) => sameName(packageFolder, packageName) && sameName(modelFolder, folder),
  )
}

/** Returns the model that has these folders or, without a model folder, the model that the package field names. */
export function findNamedDestination(
  destinations: readonly ModelDestination[],
  packageName: string,
  folder: string,
): ModelDestination | undefined {
  return folder
    ? findDestination(destinations, packageName, folder)
    : destinations.find(({ record }) => sameName(record.name, packageName))
}

/**
 * Fills in the folders of the developer's only own model, also in place of another one's. If there are
 * several such models, the fields are left empty for the user to choose. What the user has typed is kept.
 */
export function proposeOwnModel(
  packageField: Field<HTMLInputElement>,
  modelField: Field<HTMLInputElement>,
  destinations: Promise<readonly ModelDestination[]>,
): void {
  const [packageInput, modelInput] = [packageField.control, modelField.control]
  let isTyped = false
  for (const input of [packageInput, modelInput])
    input.addEventListener('input', () => (isTyped = true), { once: true })
  destinations.then(
    (known) => {
      const packageName = packageInput.value.trim()
      const current = findNamedDestination(known, packageName, modelInput.value.trim())
      const isAcceptable = packageName !== '' && (!current || isOwnModel(current.record))
      if (isTyped || packageInput.disabled || isAcceptable) return
      const own = known.filter(({ record }) => isOwnModel(record))
      const proposed = own.length === 1 ? own[0] : undefined
      fill(packageInput, proposed?.packageFolder ?? '')
      fill(modelInput, proposed?.modelFolder ?? '')
    },
    () => {
      // The folders can still be typed.
    },
  )
}

/**
 * Suggests the package folders in one field, and in the other the model folders of the package that it names. If that
 * package has a single model, its folder is filled in. The name of a model in another package is replaced by its
 * folders.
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
      const elsewhere = known.filter(({ record }) => !includesName([...names], record.name))
      packages.set([
        ...[...names].map((value) => ({ value })),
        ...elsewhere.map(({ record, packageFolder }) => ({
          value: record.name,
          detail: `in ${packageFolder}`,
        })),
      ])
      const typed = () => packageField.control.value.trim()
      const inPackage = () => known.filter(({ packageFolder }) => sameName(packageFolder, typed()))
      const update = () =>
        folders.set(
          inPackage().map(({ modelFolder: value, record }) => ({ value, detail: record.displayName ?? '' })),
        )
      const fillIn = () => {
        if (modelField.control.disabled) return
        const [only, ...others] = inPackage()
        const found = only ?? elsewhere.find(({ record }) => sameName(record.name, typed()))
        if (!found || others.length > 0) return
        fill(packageField.control, found.packageFolder)
        fill(modelField.control, found.modelFolder)
      }
      let filled: { model: string; replaced: string } | undefined
      // A click on a button that is disabled until both are there doesn't end the edit.
      packageField.control.addEventListener('input', () => {
        const { control } = modelField
        if (control.disabled) return
        // What was typed before may have been the start of this package's name.
        if (filled && sameName(control.value.trim(), filled.model)) fill(control, filled.replaced)
        filled = undefined
        const [only, ...others] = inPackage()
        if (!only || others.length > 0) return
        filled = { model: only.modelFolder, replaced: control.value }
        fill(control, only.modelFolder)
      })
      onEditEnd(packageField.control, fillIn)
      if (document.activeElement !== packageField.control) fillIn()
      modelField.control.addEventListener('focus', update)
      update()
    },
    () => {
      // The folders can still be typed.
    },
  )
}

function fill(control: HTMLInputElement, value: string) {
  if (sameName(control.value.trim(), value)) return
  control.value = value
  // The event doesn't bubble, because dialogs count the events that reach them as changes by the user.
  control.dispatchEvent(new Event('input'))
}
