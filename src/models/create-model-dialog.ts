/*
 * Runs a two-page dialog that collects a new model's parameters and references, sends them to the
 * host as one create request and ends on a success page with follow-up actions. The model list is
 * requested before the dialog is built. Once it arrives it feeds the suggested id, the validation
 * and the reference checklist, and Next stays disabled until then. Each step builder keeps its
 * controls in a closure, so what was entered is still there after switching pages.
 */
import {
  checkModelId,
  checkModelVersion,
  DEFAULT_MODEL_LAYER,
  DEFAULT_MODEL_VERSION,
  includesName,
  moduleOf,
  nextFreeModelId,
  sameName,
} from '@tarn-forge/common/model-rules'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ModelRecord, WrittenDescriptor } from '../../host/models/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { dispatch } from '../dom/page-events'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { createChecklist } from '../widgets/checklist'
import type { Dialog } from '../widgets/dialog-frame'
import { createSelectField, createTextField, fieldColumns } from '../widgets/fields'
import { ipcFailure, openModelDialog, requestModelList } from './model-dialog'
import {
  CUSTOMIZATION_OPTIONS,
  checkModelPublisher,
  createDescriptionField,
  DEFAULT_MODEL_REFERENCES,
  inReferenceOrder,
  MODEL_LAYER_OPTIONS,
  modelBadge,
  validateModelName,
  validateModule,
} from './model-form'

/**
 * Serves as the id of the dialog box and as the prefix of the control ids. The page tests build
 * their selectors from the same text, so the two must change together.
 */
const ID = 'model-tarnforge-create'
const DEFAULT_REFERENCES_WARNING =
  'almost every F&O customization needs ApplicationPlatform + ApplicationFoundation — forms, tables and the kernel types live there'

/** Create Model: first the parameters, then the references. */
export async function openCreateModelDialog(): Promise<void> {
  // Read once at opening. The create request and the later 'xpp:new-object' event both use this
  // object, even if another context has become current by then.
  const context = bridge.currentContext()
  const loadModelList = requestModelList()
  const parameters = createParametersStep()
  const references = createReferencesStep()
  const next = formButton('Next →', { id: `${ID}-next`, primary: true, disabled: true })
  // The arrow function delays reading `dialog`, which is declared further down. Passing
  // `dialog.requestClose` directly would throw here, before the constant is initialized.
  const cancel = formButton('Cancel', { onclick: () => dialog.requestClose() })
  const commit = formButton('Create', { id: `${ID}-commit`, primary: true, onclick: create })
  const back = formButton('← Back', { onclick: showParameters })
  const parametersPage = { content: [parameters.element], buttons: [next, cancel] }
  const dialog = openModelDialog(ID, { title: 'Create Model', submitOnEnter: true, ...parametersPage })

  const models = await loadModelList(dialog)
  // The reason is already in the status line at this point. Returning early leaves Next disabled,
  // so the second page can't be reached without a model list.
  if (!models) return
  parameters.suggestId(nextFreeModelId(models))

  // Input events bubble, so one listener on the container covers all fields of the step.
  parameters.element.addEventListener('input', ({ target }) => {
    const isMessageShown = dialog.status.element.textContent !== ''
    // Rechecks while typing only when a message is showing or the publisher is being edited, so a
    // half-filled form isn't flagged early. Typing "my microsoft" as the publisher is therefore
    // reported at once, provided the name is filled in.
    if (parameters.values().name === '' || !(isMessageShown || target === parameters.publisher)) return
    const problem = parameters.firstProblem(models)
    if (problem) dialog.status.showError(problem.message, problem.control)
    else dialog.status.clear()
  })
  next.disabled = false
  // Assigned only after the list has loaded, so the handler can rely on `models` being present.
  next.onclick = () => {
    const problem = parameters.firstProblem(models)
    if (problem) {
      dialog.status.showError(problem.message, problem.control)
      return problem.control.focus()
    }
    dialog.status.clear()
    // The checklist has to be filled before its page is shown, and it needs the loaded models.
    references.fillOnce(models)
    dialog.showPage({ content: references.elements, buttons: [commit, back] })
  }

  function showParameters() {
    dialog.showPage(parametersPage)
  }

  async function create() {
    const request = { ...parameters.values(), references: references.checkedValues() }
    // A rejected call is turned into a refusal by `ipcFailure`, so the `ok` test below handles
    // host refusals and failed calls alike.
    const result = await dialog.whileBusy(commit, 'creating…', () =>
      context.models.create(request).catch(ipcFailure('create failed')),
    )
    if (result.ok) showModelCreated(dialog, request.name, result, context)
    else dialog.showFailure(result.reason)
  }
}

function createParametersStep() {
  const name = createTextField('Name', { id: `${ID}-name`, placeholder: 'e.g. FleetManagement' })
  const displayName = createTextField('Display name', { id: `${ID}-display` })
  const publisher = createTextField('Publisher', { id: `${ID}-publisher`, placeholder: 'e.g. Contoso' })
  const layer = createSelectField('Layer', MODEL_LAYER_OPTIONS, {
    id: `${ID}-layer`,
    value: DEFAULT_MODEL_LAYER,
  })
  const version = createTextField('Version', { id: `${ID}-version`, value: DEFAULT_MODEL_VERSION })
  const description = createDescriptionField(`${ID}-description`)
  const module = createTextField('Module (source folder)', { id: `${ID}-module` })
  const customization = createSelectField('Customization', CUSTOMIZATION_OPTIONS, {
    id: `${ID}-customization`,
  })
  const id = createTextField('Model id', { id: `${ID}-id`, placeholder: 'auto' })
  const fields = [name, displayName, publisher, layer, version, module, customization, id, description]
  // The display name and the module follow the name independently; typing in one doesn't stop the
  // other from following.
  mirrorUntilEdited(name.control, displayName.control)
  mirrorUntilEdited(name.control, module.control)

  // Reads the controls at each call, so callers get the current input. The description keeps its
  // whitespace, the other typed fields are trimmed, and a blank id becomes undefined.
  const values = () => ({
    name: name.control.value.trim(),
    displayName: displayName.control.value.trim(),
    publisher: publisher.control.value.trim(),
    layer: layer.control.value,
    version: version.control.value.trim(),
    description: description.control.value,
    module: module.control.value.trim(),
    customization: customization.control.value,
    id: id.control.value.trim() || undefined,
  })

  return {
    element: fieldColumns(...fields.map(({ element }) => element)),
    publisher: publisher.control,
    values,
    suggestId(freeId: string | null) {
      // Keeps an id that the user typed while the list was loading. With no free id the field
      // stays as it is and only the placeholder asks for one.
      id.control.value ||= freeId ?? ''
      id.control.placeholder = freeId ?? 'range exhausted — type one'
    },
    firstProblem(models: ModelRecord[]) {
      const newName = name.control.value.trim()
      // A blank module is checked as if it had the model's name. This affects the checks only:
      // `values()` still returns the blank.
      const packageName = module.control.value.trim() || newName
      // The order decides which problem is reported, as the first message wins. The name "suite"
      // in module "Fleet" is thus reported before a missing publisher.
      const checks = [
        [name, validateModelName(newName, packageName, models)],
        [module, validateModule(packageName, models)],
        [publisher, checkModelPublisher(publisher.control.value)],
        [version, checkModelVersion(version.control.value)],
        [id, checkModelId(id.control.value.trim())],
      ] as const
      for (const [{ control }, message] of checks) if (message) return { control, message }
      return undefined
    },
  }
}

/** Copies the source into the target while the user hasn't typed a value there. Emptying the target resumes it. */
function mirrorUntilEdited(source: HTMLInputElement, target: HTMLInputElement) {
  let isEdited = false
  target.addEventListener('input', () => {
    // A value of only spaces counts as empty, so mirroring resumes.
    isEdited = target.value.trim() !== ''
  })
  source.addEventListener('input', () => {
    // Setting `value` from a script fires no input event, so a mirrored value doesn't mark the
    // target as edited.
    if (!isEdited) target.value = source.value.trim()
  })
}

function createReferencesStep() {
  const warning = h('p', { className: 'note text-warning', role: 'status' })
  const list = createChecklist({
    id: `${ID}-ref-list`,
    label: 'References',
    filter: { id: `${ID}-ref-filter`, placeholder: 'filter models…' },
    emptyText: 'no matching models',
    // The warning follows the latest change only: unchecking a default reference shows it, and the
    // next change of another kind clears it.
    onChange(name, checked) {
      warning.textContent =
        !checked && includesName(DEFAULT_MODEL_REFERENCES, name) ? DEFAULT_REFERENCES_WARNING : ''
    },
  })
  let isFilled = false
  return {
    elements: [list.element, warning],
    checkedValues: list.checkedValues,
    /** Later calls do nothing, so the checks survive going back a step. */
    fillOnce(models: ModelRecord[]) {
      if (!isFilled) list.setItems(inReferenceOrder(models).map(referenceItem))
      isFilled = true
    },
  }
}

/**
 * Builds one checklist row. A model "Controls" in module "Suite" is labelled "Controls (module
 * Suite)"; a display name is added only if it differs from the name.
 */
function referenceItem(model: ModelRecord) {
  const { name, displayName } = model
  const module = moduleOf(model)
  const title = displayName && displayName !== name ? `${name} — ${displayName}` : name
  return {
    value: name,
    label: sameName(module, name) ? title : `${title} (module ${module})`,
    checked: includesName(DEFAULT_MODEL_REFERENCES, name),
    badge: modelBadge(model),
  }
}

function showModelCreated(
  dialog: Dialog,
  model: string,
  { descriptorPath, warning }: WrittenDescriptor,
  context: ContextBridge,
) {
  // Returns a click handler that closes this dialog before the action runs, so what the action
  // opens doesn't meet this one still on screen.
  const closeAnd = (action: () => void) => () => {
    dialog.close()
    action()
  }
  // The wizards call the package folder "model", and the model's folder in it "module".
  const packageFolder = descriptorPath.split('/')[0] ?? model
  // For "Suite/Descriptor/Zoo.xml" and the model "Zoo" this gives model "Suite" and module "Zoo".
  const folders = { model: packageFolder, module: model }
  const newClass = { kind: 'wizard', wizardId: 'class', prefill: folders, ...folders, context } as const
  const summary = `${descriptorPath} + the ${model} source folder are on disk.`
  dialog.showPage({
    title: `Model "${model}" created`,
    content: [
      h('p', { className: 'dialog-message' }, summary),
      ...(warning ? [h('p', { className: 'note text-warning' }, warning)] : []),
    ],
    buttons: [
      formButton('Create first object', {
        id: `${ID}-first-object`,
        primary: true,
        onclick: closeAnd(() => dispatch('xpp:new-object', newClass)),
      }),
      formButton('Build model', { id: `${ID}-build`, onclick: closeAnd(() => dispatch('xpp:build-model')) }),
      formButton('Close', { onclick: dialog.close }),
    ],
  })
  showToast(`model "${model}" created`)
  // Sent as soon as the model exists, not from a button, so listeners hear of it whichever way the
  // user leaves the page.
  dispatch('xpp:model-created', { model, packageFolder })
}
