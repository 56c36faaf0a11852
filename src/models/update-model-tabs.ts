/*
 * Builds the two tabs of the update dialog, one for descriptor fields and one for module
 * references. Each tab owns its controls and state, is filled by `load`, and calls `onEdit` after
 * a change by the user; the dialog then reads the result back through `patch` or `references`.
 * Loading doesn't call `onEdit`, so the caller must refresh whatever depends on the tabs.
 * References are stored as names in a list, and the checked rows are derived from that list, not
 * the other way round.
 */
import {
  checkModelVersion,
  DEFAULT_MODEL_LAYER,
  includesName,
  moduleOf,
} from '@tarn-forge/common/model-rules'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { ModelRecord } from '../../host/models/channels'
import { h } from '../dom/h'
import { type ChecklistItem, createChecklist } from '../widgets/checklist'
import {
  createField,
  createSelectField,
  createTextField,
  fieldColumns,
  setOptions,
  textInput,
} from '../widgets/fields'
import { collectModelPatch, type ModelParameters, patchedVersion } from './model-changes'
import {
  CUSTOMIZATION_OPTIONS,
  checkModelPublisher,
  createDescriptionField,
  inReferenceOrder,
  MODEL_LAYER_OPTIONS,
  modelBadge,
} from './model-form'

export const UPDATE_DIALOG_ID = 'model-tarnforge-update'

const idOf = (part: string) => `${UPDATE_DIALOG_ID}-${part}`

export function createParametersTab(onEdit: () => void) {
  const displayName = createTextField('Display name', { id: idOf('display') })
  const publisher = createTextField('Publisher', { id: idOf('publisher') })
  const description = createDescriptionField(idOf('description'))
  const layer = createSelectField('Layer', MODEL_LAYER_OPTIONS, { id: idOf('layer') })
  const customization = createSelectField('Customization', CUSTOMIZATION_OPTIONS, {
    id: idOf('customization'),
  })
  const major = versionInput('major')
  const lowerParts = ['minor', 'build', 'revision'].map(versionInput)
  // In the order of the parts of a version string, because `load` assigns them by index.
  const versionParts = [major, ...lowerParts]
  const version = createField('Version', major, ...lowerParts)
  const identity = h('p', { className: 'model-identity note wide' })
  const fields = [displayName, publisher, description, layer, customization, version]
  const element = fieldColumns(...fields.map((field) => field.element), identity)
  version.element.classList.add('wide')

  const values = (): ModelParameters => ({
    displayName: displayName.control.value,
    publisher: publisher.control.value,
    description: description.control.value,
    layer: layer.control.value,
    customization: customization.control.value,
    version: versionParts.map(({ value }) => value),
  })
  // The baseline for `patch`. `load` reads it back from the controls instead of from the record,
  // so a value that a control normalizes, such as "\r\n" in a textarea becoming "\n", doesn't
  // count as an edit.
  let filled = values()
  // Both events bubble up from the controls, so one listener on the container serves all fields.
  // Values set from code fire neither.
  element.addEventListener('input', onEdit)
  element.addEventListener('change', onEdit)

  return {
    element,
    load(model: ModelRecord) {
      displayName.control.value = model.displayName ?? ''
      publisher.control.value = model.publisher ?? ''
      description.control.value = model.description ?? ''
      setOptions(layer.control, MODEL_LAYER_OPTIONS, model.layer ?? DEFAULT_MODEL_LAYER)
      // Without a stored setting no option matches "", so the select is left blank instead of
      // showing a choice the model doesn't have.
      customization.control.value = model.customization ?? ''
      const storedParts = model.version?.split('.') ?? []
      // "10.0.3" fills major, minor and build with 10, 0 and 3, and clears revision. Missing parts
      // must be cleared, or those of the previous model would remain.
      for (const [index, input] of versionParts.entries()) input.value = storedParts[index] ?? ''
      identity.textContent = `Name ${model.name} (immutable) · Id ${model.id ?? '—'} · Module ${model.module ?? '—'} · ${model.descriptorPath}`
      filled = values()
    },
    patch: () => collectModelPatch(filled, values()),
    /** Checks only the fields that the patch changes. */
    firstProblem(patch: ModelDescriptorPatch): { message: string; control?: HTMLElement } | undefined {
      // An undefined publisher means it wasn't edited. A model whose stored publisher wouldn't
      // pass can therefore still have its other fields changed.
      const publisherProblem = patch.publisher !== undefined && checkModelPublisher(patch.publisher)
      if (publisherProblem) return { message: publisherProblem, control: publisher.control }
      const newVersion = patchedVersion(patch)
      const message = newVersion && checkModelVersion(newVersion)
      // Points at the first part that contains a non-digit: for 1, x, 0, 0 that is minor. An empty
      // part has no such character, so a version that is wrong for another reason gives a message
      // without a control.
      return message
        ? { message, control: versionParts.find(({ value }) => /\D/.test(value.trim())) }
        : undefined
    },
  }
}

function versionInput(part: string): HTMLInputElement {
  return textInput({ id: idOf(`version-${part}`), placeholder: part, ariaLabel: `${part} version`, size: 4 })
}

interface ReferenceRow extends ChecklistItem {
  /** What checking the row stores. A stored entry matches the row if it equals this or the row's value. */
  module: string
}

export function createReferencesTab(onEdit: () => void) {
  const list = createChecklist({
    id: idOf('ref-list'),
    label: 'References',
    emptyText: 'no other models',
    onChange: toggle,
  })
  let rows: ReferenceRow[] = []
  // The entries to be saved, in their stored spelling. Those that a toggle doesn't touch keep
  // their order.
  let references: string[] = []

  function toggle(value: string, checked: boolean) {
    const { module } = rows.find((row) => row.value === value)!
    // Also runs when checking, so the row ends up with a single entry. For the model FleetExt in
    // the module Fleet, both "Fleet" and "FleetExt" are dropped, and checking then adds "Fleet" at
    // the end.
    references = references.filter((entry) => !includesName([module, value], entry))
    if (checked) references.push(module)
    // Models that share a module are referenced together.
    list.setChecked(checkedValues())
    // Comes last, because the caller reads `references()` in response.
    onEdit()
  }

  function checkedValues(): Set<string> {
    // Compared in lower case, so an entry "fleet" checks each row whose module or model is Fleet.
    const stored = new Set(references.map((entry) => entry.toLowerCase()))
    const checked = rows.filter(
      ({ module, value }) => stored.has(module.toLowerCase()) || stored.has(value.toLowerCase()),
    )
    return new Set(checked.map(({ value }) => value))
  }

  return {
    element: list.element,
    references: () => references,
    load(model: ModelRecord, models: ModelRecord[]) {
      references = [...model.moduleReferences]
      const candidates = inReferenceOrder(models.filter(({ name }) => name !== model.name)).map(candidateRow)
      // Uses the same rule as `checkedValues`: an entry counts as installed if it names a
      // candidate's model or its module.
      const installed = new Set(
        candidates.flatMap(({ module, value }) => [module.toLowerCase(), value.toLowerCase()]),
      )
      // Entries that match no candidate get rows of their own, so they stay visible and can be
      // unchecked. With references to ApplicationPlatform and OldIsv, and only the first
      // installed, a row for OldIsv is added at the end.
      rows = [
        ...candidates,
        ...references.filter((entry) => !installed.has(entry.toLowerCase())).map(danglingRow),
      ]
      list.setItems(rows)
      list.setChecked(checkedValues())
    },
  }
}

/**
 * A model in a module of another name is labelled like "FleetExt (module Fleet)", since checking
 * it stores the module and not the model's own name.
 */
function candidateRow(model: ModelRecord): ReferenceRow {
  const { name } = model
  const module = moduleOf(model)
  return {
    value: name,
    module,
    label: module === name ? name : `${name} (module ${module})`,
    badge: modelBadge(model),
  }
}

/**
 * Value and module are both the entry itself, so unchecking and rechecking the row restores the
 * same text.
 */
function danglingRow(entry: string): ReferenceRow {
  return {
    value: entry,
    module: entry,
    label: `${entry} (dangling — not installed)`,
    className: 'model-dangling',
  }
}
