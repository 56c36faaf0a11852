/*
 * Collects the input for a new extension or handler class in a modal dialog, has the host write it
 * and then opens the file. createForm builds the fields and a read function that turns them into a
 * request; the dialog around it checks that request, sends it and shows the outcome. The active
 * model and the list of model folders arrive after the dialog has opened, so both adjust fields
 * that the user may already see. A failure leaves the dialog open with its entries, and success
 * closes it after a short delay.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { SCAFFOLD_TITLES, type ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import { extendedTypes, extensionTargetKind } from '@tarn-forge/scaffolding/extension-kinds'
import type { ActiveModelAnchor } from '../../host/active-model/channels'
import type { ScaffoldRequest } from '../../host/scaffold/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import type { WizardPrefill } from '../dom/page-events'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { createField, createTextField, type Field } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { suggestIndexedNames } from '../widgets/name-suggestions'
import { addSuggestions } from '../widgets/suggestion-field'
import { activeModelNote } from './active-model-note'
import { proposeExtensionName } from './extension-name'
import { listDestinations, proposeOwnModel, suggestFolders } from './folder-suggestions'
import { showGeneratedElement } from './generated-element'
import { createMicrosoftNote } from './microsoft-note'
import { generateWithReferences } from './model-reference-offer'
import { parseScaffoldFields } from './scaffold-fields'

type TextField = Field<HTMLInputElement>
/**
 * Without targetKind, the host decides what the name refers to.
 */
type Target = Pick<ScaffoldRequest, 'targetName' | 'targetKind'>

const TARGET_LABELS: Record<ScaffoldKind, string> = {
  tableExtension: 'Table to extend',
  classExtension: 'Class to extend',
  cocWrapper: 'Class to extend',
  eventHandler: 'Class with the delegate',
}

/** Long enough to see where the file was written. */
const CLOSE_DELAY_MS = 400

export function openScaffoldDialog(kind: ScaffoldKind, prefill: WizardPrefill = {}): void {
  // Taken once at opening, so that a generation, its retries and the steps after it all use the
  // same context.
  const context = bridge.currentContext()
  const form = createForm(kind, prefill)
  const generateButton = formButton('Generate', { id: 'scaffold-ok', primary: true, onclick: submit })
  const dialog = openModalDialog({
    id: 'scaffold-overlay',
    ids: { box: 'scaffold-dialog', status: 'scaffold-status', footer: 'scaffold-buttons' },
    title: SCAFFOLD_TITLES[kind],
    content: form.elements,
    buttons: [
      generateButton,
      formButton('Cancel', { id: 'scaffold-cancel', onclick: () => dialog.requestClose() }),
    ],
    submitOnEnter: true,
    initialFocus: form.target.control,
  })
  bridge.activeModel.get().then(lockToActiveModel, () => {
    // The folders stay editable; the host applies the active model in any case.
  })

  function lockToActiveModel(anchor: ActiveModelAnchor) {
    // The answer can arrive after the user has closed the dialog. Without an active model, the
    // folders stay free to edit.
    if (!anchor.activeModel || !dialog.isOpen()) return
    const title =
      anchor.source === 'project'
        ? `locked: the active project "${anchor.projectName ?? ''}" anchors scaffolding on its model`
        : 'locked: the active development model is the extension target'
    // Disabling does more than block typing: proposeOwnModel and suggestFolders check it before
    // they fill in folders, so a list of models that arrives later can't replace the active model.
    Object.assign(form.model.control, { value: anchor.activeModel, disabled: true, title })
    const placeholder = '(resolved from the model descriptor)'
    Object.assign(form.module.control, { value: '', disabled: true, placeholder })
    // Values set from code fire no input event, so the note has to be updated by hand. As the
    // module is empty now, the lookup takes the first field as a model name instead of a package
    // folder.
    form.updateNote()
    dialog.parts.body.append(
      h('p', { id: 'scaffold-active-model-note', className: 'scaffold-field note' }, activeModelNote(anchor)),
    )
  }

  // An empty module is let through, because a form locked to the active model sends it that way.
  function submit() {
    const request = form.read()
    if (!request.model) return dialog.showFailure('Enter a model folder', form.model.control)
    if (!request.targetName) return dialog.showFailure('Enter a name', form.target.control)
    // Failures of the generation, including a declined model reference, end up in the status line.
    // The handler is the second argument of then, so it doesn't cover errors from closing.
    dialog
      .whileBusy(generateButton, 'generating...', () => generate(request))
      .then(dialog.close, (error) => dialog.showFailure(`error: ${messageOf(error)}`))
  }

  // Settles only after the closing delay, because submit closes the dialog as soon as this promise
  // is fulfilled.
  async function generate(request: ScaffoldRequest): Promise<void> {
    // The same request goes out again after each reference that the user adds, so later edits of
    // the fields don't affect it. Once the dialog is closed, no card is offered and the host's
    // error is passed on.
    const { relPath, isTargetUnknown, warning } = await generateWithReferences(
      context,
      () => context.scaffold.generate(request),
      { canAsk: dialog.isOpen },
    )
    dialog.status.show(`wrote ${relPath}`, 'ok')
    // At most one toast appears. An unknown target takes precedence over a warning, and a plain
    // success gets one just when the dialog, and with it the status line, is gone.
    if (isTargetUnknown) {
      const note = 'was not found in the index — it may be stale, or the element is new'
      showToast(`wrote ${relPath}, but "${request.targetName}" ${note}`)
    } else if (warning) showToast(`wrote ${relPath}, but ${warning}`)
    else if (!dialog.isOpen()) showToast(`wrote ${relPath}`)
    showGeneratedElement(context, relPath, prefill.folder, dialog.hasUserMovedOn())
    await new Promise((resolve) => setTimeout(resolve, CLOSE_DELAY_MS))
  }
}

function createForm(kind: ScaffoldKind, prefill: WizardPrefill) {
  const model = textField('Model folder', 'scaffold-model', prefill.model)
  const module = textField('Module folder', 'scaffold-module', prefill.module)
  const target = textField(TARGET_LABELS[kind], 'scaffold-target', prefill.targetName, 'SalesTable')
  // These are placeholders and are never sent. With the target Cust, a class extension shows
  // Cust_Extension; an empty target falls back to the name in angle brackets.
  const defaultNames: Record<ScaffoldKind, string> = {
    tableExtension: `${prefill.targetName || '<Table>'}.Extension`,
    classExtension: `${prefill.targetName || '<Class>'}_Extension`,
    cocWrapper: `${prefill.targetName || '<Class>'}_Extension`,
    eventHandler: `${prefill.targetName || '<Class>'}EventHandler`,
  }
  const nameLabel = kind === 'eventHandler' ? 'Handler class name' : 'Extension name'
  const name = textField(nameLabel, 'scaffold-ext-name', prefill.extensionName, defaultNames[kind])
  // readTarget uses targetNames, which is declared further down. That works because the detail
  // field calls it on focus, when createForm has long returned.
  const detail = createDetailField(kind, readTarget)
  // One request serves the note, the proposal and the suggestions. Each of them handles a
  // rejection itself.
  const destinations = listDestinations()
  const microsoftNote = createMicrosoftNote(model.control, module.control, destinations)
  const elements = [model, module, target, name, detail].flatMap((field) => (field ? [field.element] : []))
  elements.push(microsoftNote.element)
  // Has to stay before suggestFolders, since callbacks on the same promise run in the order they
  // were added. Filling in a folder fires an input event, which proposeOwnModel takes for typing,
  // so suggestions that ran first could suppress the proposal.
  proposeOwnModel(model, module, destinations)
  suggestFolders(model, module, destinations)
  const targetNames = suggestIndexedNames(target, () => ({ types: extendedTypes(kind), byType: true }))
  const proposal = proposeExtensionName(kind, target.control, name.control)

  // A suggestion that the user picked determines the kind. Otherwise the prefilled type counts,
  // but only while the name is still the prefilled one; for any other name the kind is left out.
  function readTarget(): Target {
    const targetName = textOf(target)
    // A form often has the name of its table.
    const type = targetNames.taken()?.type ?? (targetName === prefill.targetName ? prefill.axType : undefined)
    const targetKind = type && extensionTargetKind(type)
    return { targetName, ...(targetKind && { targetKind }) }
  }

  function read(): ScaffoldRequest {
    // The host chooses again, in case the proposed name has been taken meanwhile.
    const extensionName = proposal.isShown() ? '' : textOf(name)
    // Spreading an empty string or false adds no property, so each kind sends just its own detail.
    // A class extension of Cust in Fleet with a proposed name becomes kind, model, module and
    // targetName, plus targetKind if known.
    return {
      kind,
      model: textOf(model),
      module: textOf(module),
      ...readTarget(),
      ...(extensionName && { extensionName }),
      ...(kind === 'tableExtension' && { fields: parseScaffoldFields(textOf(detail)) }),
      ...(kind === 'cocWrapper' && { signature: textOf(detail) }),
      ...(kind === 'eventHandler' && { delegate: textOf(detail) }),
    }
  }

  return { elements, model, module, target, read, updateNote: microsoftNote.update }
}

function createDetailField(
  kind: ScaffoldKind,
  readTarget: () => Target,
): Field<HTMLInputElement | HTMLTextAreaElement> | undefined {
  switch (kind) {
    case 'tableExtension': {
      const placeholder = 'myNotes:string:@Custom:Notes\nmyPriority:int'
      const area = h('textarea', { id: 'scaffold-fields', rows: 4, spellcheck: false, placeholder })
      return withFieldClass(createField('Fields (one per line: name:type[:@Label|:size])', area))
    }
    case 'cocWrapper': {
      const placeholder = 'protected void post(SalesId _salesId)'
      const field = textField('Method signature to wrap', 'scaffold-signature', '', placeholder)
      suggestMembers(kind, readTarget, field)
      return field
    }
    case 'eventHandler': {
      const field = textField('Delegate', 'scaffold-delegate', '', 'onInserting')
      suggestMembers(kind, readTarget, field)
      return field
    }
    case 'classExtension':
      return undefined
  }
}

/** Suggests what the target has, as read when the field is entered. */
function suggestMembers(kind: ScaffoldKind, readTarget: () => Target, field: TextField) {
  const suggestions = addSuggestions(field)
  const latest = createLatest()
  const update = async () => {
    // Begun before the await, so that each request knows whether a newer one has started. If the
    // user changes the target and comes back before the first answer, that late answer is dropped
    // instead of replacing the newer members.
    const isCurrent = latest.begin()
    const { targetName, targetKind } = readTarget()
    const members = await bridge.scaffold.listMembers(kind, targetName, targetKind)
    if (isCurrent())
      suggestions.set(
        members.map(({ name, signature = name, declaredBy }) => ({
          value: signature,
          name,
          detail: declaredBy,
        })),
      )
  }
  // Asks again at each focus, because the target may have changed since the last one.
  field.control.addEventListener('focus', () => void update().catch(reportUnexpected))
}

function textField(label: string, id: string, value = '', placeholder = ''): TextField {
  return withFieldClass(createTextField(label, { id, value, placeholder }))
}

function withFieldClass<Control extends HTMLElement>(field: Field<Control>): Field<Control> {
  field.element.classList.add('scaffold-field')
  return field
}

/**
 * A kind without a detail field passes undefined and gets an empty string.
 */
function textOf(field: Field<HTMLInputElement | HTMLTextAreaElement> | undefined): string {
  return field?.control.value.trim() ?? ''
}
