import './wizard-dialog.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { WIZARDS, type WizardId } from '@tarn-forge/common/wizards'
import type { ContextBridge } from '../../host/bridge/channels'
import type { WizardGenerateRequest } from '../../host/wizard/channels'
import { h } from '../dom/h'
import type { WizardPrefill } from '../dom/page-events'
import { runWithReferences } from '../scaffold/model-reference-offer'
import { formButton } from '../widgets/buttons'
import { confirmDiscard } from '../widgets/dialog-prompts'
import { tabStops } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { type ActiveDestination, readActiveDestination } from './active-destination'
import { BUILT_IN_WIZARDS } from './built-in-wizards'
import { createBasicsCheck } from './kit/basics-check'
import { createNameCheck } from './kit/name-check'
import { errorIf, hasError } from './kit/validation'
import type { BasicsContext, ValidationIssue, WizardStep } from './kit/wizard-definition'
import { controlFieldId, FIELD_INPUT_EVENT, findControl } from './kit/wizard-fields'
import { issueLines, markInvalidFields, railItem } from './step-status'
import { createOpenAfterChoice, type OpenAfter, renderWizardPlan } from './wizard-plan'

const VALIDATION_DELAY_MS = 300
const DISCARD_QUESTION = 'Discard the wizard? Your entries are not saved.'

/** Usually longer than the host needs to name the active model, and too short to notice. */
const DESTINATION_WAIT_MS = 150

/** Runs a wizard, replacing one that is open. `onCommitted` is called even if the user has closed the dialog. */
export async function openWizardDialog(
  wizardId: WizardId,
  prefill: WizardPrefill,
  contextBridge: ContextBridge,
  onCommitted: (relPaths: string[], openAfter: OpenAfter, isBehind: boolean) => void,
): Promise<void> {
  // If it can't be read, the user can still type the folders.
  const activeDestination = readActiveDestination().catch(() => undefined)
  // Its note makes the header taller, which would move the fields of an open dialog.
  await Promise.race([activeDestination, new Promise((resolve) => setTimeout(resolve, DESTINATION_WAIT_MS))])

  const { steps, makeContext, buildParams } = BUILT_IN_WIZARDS[wizardId]
  const context = makeContext(prefill)
  /** The index of the shown step; `steps.length` for the Summary. */
  let current = 0
  /** Replaced on every change of page, so that a late response can only change a detached element. */
  let page = h('div')
  const validSteps = new Set<number>()
  /** The fields of the step whose issues are shown: those that the user has left, or that Next has refused. */
  const reportedFields = new Set<string>()
  let isDirty = false
  let isPreviewOk = false
  let isCommitting = false
  let destination: ActiveDestination | undefined
  let isDestinationKnown = false
  /** Whether the user chose Next before the destination was known, or the new element's name was checked. */
  let isNextPending = false

  const validation = createDebounce(showIssues, VALIDATION_DELAY_MS)
  const checkNames = createNameCheck(showIssues)
  const checkBasics = createBasicsCheck(contextBridge, () => {
    if (!dialog.isOpen()) return
    showIssues()
    if (isNextPending) goToNext()
  })
  const openAfter = createOpenAfterChoice(wizardId)
  const rail = h('ol', { className: 'wizard-rail' })
  const issueList = h('div', { className: 'wizard-step-aggregate', role: 'status', tabIndex: -1 })
  const content = h('div', { className: 'wizard-content' })
  const note = h('p', { className: 'wizard-active-model-note note' })
  const back = formButton('Back', { className: 'wizard-back', onclick: goBack })
  const next = formButton('Next', { className: 'wizard-next', primary: true, onclick: goToNext })
  const finish = formButton('Finish', {
    className: 'wizard-finish',
    primary: true,
    onclick: () => commit().catch(reportUnexpected),
  })
  finish.dataset.singlePress = ''
  const cancel = formButton('Cancel', { className: 'wizard-cancel', onclick: () => dialog.requestClose() })
  const dialog = openModalDialog({
    id: 'wizard-overlay',
    ids: { box: 'wizard-dialog' },
    classes: { header: 'wizard-header', body: 'wizard-body', footer: 'wizard-footer' },
    title: WIZARDS[wizardId].title,
    content: [rail, content],
    buttons: [back, next, finish, cancel],
    submitOnEnter: true,
    hasStatusLine: false,
    // The host completes a commit that has begun, whether the dialog is open or not.
    canClose: () => !isDirty || isCommitting || confirmDiscard(DISCARD_QUESTION, 'wizard-discard-overlay'),
    isBusy: () => isCommitting,
    onClose: validation.cancel,
  })

  for (const type of ['input', FIELD_INPUT_EVENT]) {
    content.addEventListener(type, () => {
      isDirty = true
      isNextPending = false
      validation.schedule()
    })
  }
  content.addEventListener('focusout', ({ target }) => {
    if (!(target instanceof HTMLElement) || !target.dataset.fieldId) return
    reportedFields.add(target.dataset.fieldId)
    validation.schedule()
  })
  content.addEventListener('keydown', (event) => {
    const { key, target } = event
    // These keys need Next to be enabled or disabled for what has just been typed.
    if (key === 'Enter' || key === 'Tab') validation.flush()
    // Pressing a card that is already chosen would do nothing, so Enter moves on, as in a field.
    if (key === 'Enter' && target instanceof HTMLElement && target.ariaPressed === 'true') {
      event.preventDefault()
      goToNext()
    }
  })
  enterPage(0)
  void activeDestination.then(useDestination).then(() => isNextPending && dialog.isOpen() && goToNext())

  function useDestination(active: ActiveDestination | undefined) {
    if (!dialog.isOpen()) return
    isDestinationKnown = true
    if (!active) {
      if (isDirty || document.activeElement !== findControl(page, 'name')) return
      focusFirstField()
      // The user hasn't left the name yet.
      reportedFields.clear()
      return
    }
    destination = active
    if (active.note) {
      note.textContent = active.note
      dialog.parts.header.append(note)
    }
    if (!context.model && !context.module) {
      const inputs = (['model', 'module'] as const).map((key) => {
        context[key] = active[key]
        const input = findControl(page, key)
        if (input instanceof HTMLInputElement) input.value = active[key]
        return input
      })
      if (inputs.some((input) => input && input === document.activeElement)) focusFirstField()
    }
    showIssues()
  }

  function enterPage(index: number) {
    current = index
    isPreviewOk = false
    const step = steps[index]
    page = h('div', { className: step ? 'wizard-page wizard-fields' : 'wizard-page wizard-summary' })
    content.replaceChildren(issueList, page)
    // Removing the focused field has reported it as left.
    reportedFields.clear()
    validation.cancel()
    if (step) renderStep(step)
    else showSummary(page).catch(reportUnexpected)
    showIssues()
    focusFirstField()
  }

  function focusFirstField() {
    // The folders are usually those of the active model, so a name typed at once belongs in its own field.
    const isPlaced =
      steps[current]?.newElementType && (!isDestinationKnown || (context.model && context.module))
    // Enter on a button that adds an optional row would add one instead of going on.
    const field =
      (isPlaced && findControl(page, 'name')) ||
      tabStops(page).find((control) => !control.matches('.wizard-table-add'))
    const target = field ?? (current < steps.length ? next : dialog.parts.box)
    target.focus()
    // As after Tab, typing replaces a default name.
    if (target instanceof HTMLInputElement) target.select()
  }

  function renderStep(step: WizardStep<BasicsContext>) {
    try {
      step.onEnter?.(context)
    } catch (error) {
      // The step works without its defaults.
      reportUnexpected(error)
    }
    step.render(page, context)
  }

  function allIssuesOf(step: WizardStep<BasicsContext>): ValidationIssue[] {
    const type = step.newElementType?.(context)
    return [
      ...issuesOf(step, context),
      ...(type ? checkBasics.issuesOf({ ...context, type }) : []),
      ...checkNames(step.references?.(context) ?? []),
    ]
  }

  /** Shows the issues of the step's reported fields, or on the Summary the warnings of all steps. */
  function showIssues() {
    const step = steps[current]
    for (const fieldId of reportedFields) {
      // The fields of a removed row; a new row can get the same ids.
      if (/\.\d+\./.test(fieldId) && !findControl(page, fieldId)) reportedFields.delete(fieldId)
    }
    const issues = step ? validateStep(step).filter(isReported) : steps.flatMap(allIssuesOf)
    issueList.replaceChildren(...issueLines(issues))
    issueList.tabIndex = issueList.scrollHeight > issueList.clientHeight ? 0 : -1
    markInvalidFields(page, issues)
    // Disabling the focused button would drop the focus out of the dialog.
    next.disabled = hasError(issues) && document.activeElement !== next
    updateFrame()
  }

  function validateStep(step: WizardStep<BasicsContext>): ValidationIssue[] {
    const issues = allIssuesOf(step)
    if (hasError(issues)) validSteps.delete(current)
    else validSteps.add(current)
    return issues
  }

  function isReported({ fieldId, severity }: ValidationIssue): boolean {
    return fieldId === undefined
      ? severity === 'warning' || reportedFields.has('')
      : reportedFields.has(controlFieldId(fieldId))
  }

  function updateFrame() {
    const titles = [...steps.map(({ title }) => title), 'Summary']
    rail.replaceChildren(
      ...titles.map((title, index) =>
        railItem(title, index, {
          isCurrent: index === current,
          isDone: index !== current && validSteps.has(index),
        }),
      ),
    )
    const isSummary = current === steps.length
    back.disabled = current === 0
    next.hidden = isSummary
    finish.hidden = !isSummary
    cancel.textContent = isCommitting ? 'Close' : 'Cancel'
    finish.disabled = !isPreviewOk || isCommitting || steps.some((step) => hasError(issuesOf(step, context)))
    const isActiveModel =
      destination &&
      sameName(context.model, destination.model) &&
      sameName(context.module, destination.module)
    // The note keeps its space, so that the field being typed in doesn't move.
    note.style.visibility = isActiveModel ? '' : 'hidden'
  }

  function goBack({ detail: clickCount }: MouseEvent) {
    enterPage(current - 1)
    // From the keyboard, a second Enter must go back once more; in a field it would go forward again.
    if (clickCount === 0 && !back.disabled) back.focus()
  }

  function goToNext() {
    const step = steps[current]
    if (!step) return
    // The folders of the active model are about to be filled in.
    isNextPending = !isDestinationKnown
    if (isNextPending) return
    const issues = validateStep(step)
    isNextPending = !hasError(issues) && checkBasics.isPending()
    if (isNextPending) return
    if (!hasError(issues)) return enterPage(current + 1)
    for (const { fieldId = '' } of issues) reportedFields.add(controlFieldId(fieldId))
    showIssues()
    if (document.activeElement?.ariaInvalid !== 'true') {
      const invalid = page.querySelector<HTMLElement>('[aria-invalid="true"]') ?? tabStops(page)[0]
      invalid?.focus()
    }
    next.disabled = true
  }

  function buildRequest(): WizardGenerateRequest {
    return {
      wizardId,
      model: context.model,
      module: context.module,
      params: buildParams(context),
    }
  }

  async function showSummary(summary: HTMLElement) {
    summary.append(h('p', { className: 'wizard-summary-status note' }, 'generating preview…'))
    const preview = await runWithReferences(
      contextBridge,
      () => contextBridge.wizard.preview(buildRequest()).catch(failureOf('preview')),
      (result) => (result.ok || !summary.isConnected ? undefined : result.missingReference),
    )
    if (!summary.isConnected) return
    if (!preview.ok) return summary.replaceChildren(errorLine(preview.reason || 'preview failed'))
    summary.replaceChildren(...renderWizardPlan(preview.files, preview.existing), openAfter.element)
    isPreviewOk = preview.existing.length === 0
    updateFrame()
    if (document.activeElement === dialog.parts.box) openAfter.focus()
  }

  async function commit() {
    // A disabled button would drop the focus out of the dialog.
    if (document.activeElement === finish) openAfter.focus()
    isCommitting = true
    updateFrame()
    const result = await contextBridge.wizard.commit(buildRequest()).catch(failureOf('commit'))
    isCommitting = false
    if (result.ok) {
      dialog.close()
      return onCommitted(
        result.files.map(({ relPath }) => relPath),
        openAfter.value(),
        dialog.hasUserMovedOn(),
      )
    }
    const reason = result.reason || 'commit failed'
    if (!dialog.isOpen()) return dialog.showFailure(reason)
    page.appendChild(errorLine(reason)).scrollIntoView({ block: 'nearest' })
    updateFrame()
  }
}

function issuesOf(step: WizardStep<BasicsContext>, context: BasicsContext): ValidationIssue[] {
  try {
    return step.validate?.(context) ?? []
  } catch (error) {
    return errorIf(true, undefined, `validation failed: ${messageOf(error)}`)
  }
}

function failureOf(phase: string) {
  return (error: unknown) => ({
    ok: false as const,
    reason: `${phase} failed: ${messageOf(error)}`,
    missingReference: undefined,
  })
}

function errorLine(text: string): HTMLElement {
  return h('p', { className: 'wizard-summary-error status-line text-error', role: 'alert' }, text)
}
