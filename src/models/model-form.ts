import {
  checkIdentifier,
  checkModelName,
  checkNameAmongPackages,
  checkPackageOfNewModel,
  findModel,
  MICROSOFT_PUBLISHER,
  sameName,
} from '@tarn-forge/common/model-rules'
import { isReservedDeviceName } from '@tarn-forge/common/validate-name'
import type { ModelRecord } from '../../host/models/channels'
import { h } from '../dom/h'
import { createField, type Field } from '../widgets/fields'

export const MODEL_LAYER_OPTIONS = [
  { value: '8', label: '8 — isv' },
  { value: '10', label: '10 — var' },
  { value: '12', label: '12 — cus' },
  { value: '14', label: '14 — usr' },
]

export const CUSTOMIZATION_OPTIONS = [
  { value: 'DoNotAllow', label: 'DoNotAllow (extensions only)' },
  { value: 'Allow', label: 'Allow' },
]

export const DEFAULT_MODEL_REFERENCES = ['ApplicationPlatform', 'ApplicationFoundation']

/** Descriptions may have several lines. */
export function createDescriptionField(id: string): Field<HTMLTextAreaElement> {
  const field = createField('Description', h('textarea', { id, rows: 3 }))
  field.element.classList.add('wide')
  return field
}

/** Returns why a new model of this module can't have this (trimmed) name, or undefined if it can. */
export function validateModelName(
  name: string,
  module: string,
  models: readonly ModelRecord[],
): string | undefined {
  if (name === '') return 'enter a model name'
  if (isReservedDeviceName(name)) return `"${name}" is a reserved Windows name`
  return (
    checkModelName(name) ??
    (findModel(models, name) && `a model named "${name}" already exists`) ??
    checkNameAmongPackages(name, module, models, packageFoldersOf(models))
  )
}

/** Returns why a new model can't go into this module, or undefined if it can. */
export function validateModule(module: string, models: readonly ModelRecord[]): string | undefined {
  return (
    checkIdentifier('module name', module) ?? checkPackageOfNewModel(module, models, packageFoldersOf(models))
  )
}

const packageFoldersOf = (models: readonly ModelRecord[]) => models.map(({ packageFolder }) => packageFolder)

export function checkModelPublisher(publisher: string): string | undefined {
  if (publisher.trim() === '') return 'publisher is required'
  if (!MICROSOFT_PUBLISHER.test(publisher)) return undefined
  return 'a Microsoft publisher is reserved — the model would be treated as read-only platform code by Tarnforge and F&O tooling'
}

/** Moves the default references to the top of the host's list, which is sorted by name. */
export function inReferenceOrder(models: readonly ModelRecord[]): ModelRecord[] {
  const defaults = DEFAULT_MODEL_REFERENCES.flatMap((name) =>
    models.filter((model) => sameName(model.name, name)),
  )
  return [...new Set([...defaults, ...models])]
}

export function modelBadge({ microsoft }: ModelRecord): string | undefined {
  return microsoft ? 'Microsoft' : undefined
}
