import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { extensionTargetKind, type ScaffoldKind } from '@tarn-forge/scaffolding/extension-kinds'
import type { ActiveModelAnchor } from '../../host/active-model/channels'
import type { ScaffoldRequest } from '../../host/scaffold/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import type { WizardPrefill } from '../dom/page-events'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { createField, createTextField, type Field } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { activeModelNote } from './active-model-note'
import { showGeneratedElement } from './generated-element'
import { offerModelReferenceAfterFailure } from './model-reference-offer'
import { parseScaffoldFields } from './scaffold-fields'

type TextField = Field<HTMLInputElement | HTMLTextAreaElement>

const scaffoldDialogTitles: Record<ScaffoldKind, string> = {
  tableExtension: 'New Table Extension',
  classExtension: 'New Class Extension',
  cocWrapper: 'New CoC Method Wrapper',
  eventHandler: 'New Event Handler',
}

const TARGET_LABELS: Record<ScaffoldKind, string> = {
  tableExtension: 'Table to extend',
  classExtension: 'Class to extend',
  cocWrapper: 'Class to extend',
  eventHandler: 'Class with the delegate',
}

/** Long enough to see where the file was written. */
const CLOSE_DELAY_MS = 400

export function isScaffoldKind(kind: unknown): kind is ScaffoldKind {
  return typeof kind === 'string' && Object.hasOwn(scaffoldDialogTitles, kind)
}

export function openScaffoldDialog(kind: ScaffoldKind, prefill: WizardPrefill = {}): void {
  const form = createForm(kind, prefill)
  /** Stays set after a success, so that a double click sends one request. */
  let isSubmitted = false
  const dialog = openModalDialog({
    id: 'scaffold-overlay',
    ids: { box: 'scaffold-dialog', status: 'scaffold-status', footer: 'scaffold-buttons' },
    title: scaffoldDialogTitles[kind],
    content: form.elements,
    buttons: [
      formButton('Generate', { id: 'scaffold-ok', primary: true, onclick: submit }),
      formButton('Cancel', { id: 'scaffold-cancel', onclick: () => dialog.close() }),
    ],
    closeOn: ['backdrop'],
    submitOnEnter: true,
    initialFocus: form.target.control,
  })
  bridge.activeModel.get().then(lockToActiveModel, () => {
    // The folders stay editable; the host applies the active model in any case.
  })

  function lockToActiveModel(anchor: ActiveModelAnchor) {
    if (!anchor.activeModel || !dialog.isOpen()) return
    const title =
      anchor.source === 'project'
        ? `locked: the active project "${anchor.projectName ?? ''}" anchors scaffolding on its model`
        : 'locked: the active development model is the extension target'
    Object.assign(form.model.control, { value: anchor.activeModel, disabled: true, title })
    const placeholder = '(resolved from the model descriptor)'
    Object.assign(form.module.control, { value: '', disabled: true, placeholder })
    dialog.parts.body.append(
      h('p', { id: 'scaffold-active-model-note', className: 'scaffold-field note' }, activeModelNote(anchor)),
    )
  }

  function submit() {
    if (isSubmitted) return
    isSubmitted = true
    generate().catch(reportUnexpected)
  }

  async function generate(): Promise<void> {
    dialog.status.show('generating...')
    const request = form.read()
    try {
      const { relPath, isTargetUnknown } = await bridge.scaffold.generate(request)
      dialog.status.show(`wrote ${relPath}`, 'ok')
      if (isTargetUnknown) {
        const note = 'was not found in the index — it may be stale, or the element is new'
        showToast(`wrote ${relPath}, but "${request.targetName}" ${note}`)
      }
      showGeneratedElement(relPath, request.model, prefill.folder)
      setTimeout(dialog.close, CLOSE_DELAY_MS)
    } catch (error) {
      if (dialog.isOpen() && (await offerModelReferenceAfterFailure(error, generate))) return
      isSubmitted = false
      dialog.showFailure(`error: ${messageOf(error)}`)
    }
  }
}

function createForm(kind: ScaffoldKind, prefill: WizardPrefill) {
  const model = textField('Model folder', 'scaffold-model', prefill.model ?? 'ApplicationSuite')
  const module = textField('Module folder', 'scaffold-module', prefill.module ?? 'Foundation')
  const target = textField(TARGET_LABELS[kind], 'scaffold-target', prefill.targetName, 'SalesTable')
  const defaultName =
    kind === 'tableExtension'
      ? `${prefill.targetName || '<Table>'}.Extension`
      : `${prefill.targetName || '<Class>'}_Extension`
  const name =
    kind === 'eventHandler'
      ? undefined
      : textField('Extension name', 'scaffold-ext-name', prefill.extensionName, defaultName)
  const detail = createDetailField(kind)
  const elements = [model, module, target, name, detail].flatMap((field) => (field ? [field.element] : []))

  function read(): ScaffoldRequest {
    const extensionName = textOf(name)
    const targetName = textOf(target)
    // A form often has the name of its table.
    const targetKind =
      targetName === prefill.targetName ? extensionTargetKind(prefill.axType ?? '') : undefined
    return {
      kind,
      model: textOf(model),
      module: textOf(module),
      targetName,
      ...(targetKind && { targetKind }),
      ...(extensionName && { extensionName }),
      ...(kind === 'tableExtension' && { fields: parseScaffoldFields(textOf(detail)) }),
      ...(kind === 'cocWrapper' && { signature: textOf(detail) }),
      ...(kind === 'eventHandler' && { delegate: textOf(detail) }),
    }
  }

  return { elements, model, module, target, read }
}

function createDetailField(kind: ScaffoldKind): TextField | undefined {
  switch (kind) {
    case 'tableExtension': {
      const placeholder = 'myNotes:string:@Custom:Notes\nmyPriority:int'
      const area = h('textarea', { id: 'scaffold-fields', rows: 4, spellcheck: false, placeholder })
      return withFieldClass(createField('Fields (one per line: name:type[:@Label|:size])', area))
    }
    case 'cocWrapper':
      return textField(
        'Method signature to wrap',
        'scaffold-signature',
        '',
        'protected void post(SalesId _salesId)',
      )
    case 'eventHandler':
      return textField('Delegate', 'scaffold-delegate', '', 'onInserting')
    case 'classExtension':
      return undefined
  }
}

function textField(label: string, id: string, value = '', placeholder = ''): TextField {
  return withFieldClass(createTextField(label, { id, value, placeholder }))
}

function withFieldClass(field: TextField): TextField {
  field.element.classList.add('scaffold-field')
  return field
}

function textOf(field: TextField | undefined): string {
  return field?.control.value.trim() ?? ''
}
