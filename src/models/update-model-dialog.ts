import type { Result } from '@tarn-forge/common/ipc-result'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { showToast } from '../toast/toast'
import { formButton, toolButton } from '../widgets/buttons'
import { modelChangeLines, referenceDiff } from './model-changes'
import { createCustomModelPicker, ipcFailure, openModelDialog } from './model-dialog'
import { createParametersTab, createReferencesTab, UPDATE_DIALOG_ID as ID } from './update-model-tabs'

/** Update Model Parameters and Manage Model References: one dialog, opened on one of its two tabs. */
export async function openUpdateModelDialog(
  preselected: string,
  mode: 'parameters' | 'references',
): Promise<void> {
  const shown = bridge.asShown()
  const picker = createCustomModelPicker(`${ID}-picker`)
  const parameters = createParametersTab(refreshPreview)
  const references = createReferencesTab(refreshPreview)
  const panels = { Parameters: parameters.element, References: references.element }
  const tabs = createTabButtons(panels, mode === 'references' ? references.element : parameters.element)
  const preview = h('pre', {
    id: `${ID}-preview`,
    className: 'model-preview field-box',
    ariaLabel: 'Changes',
  })
  const apply = formButton('Apply', {
    id: `${ID}-apply`,
    primary: true,
    disabled: true,
    onclick: applyModelUpdate,
  })
  const dialog = openModelDialog(ID, {
    title: mode === 'references' ? 'Manage Model References' : 'Update Model Parameters',
    content: [picker.element, tabs, parameters.element, references.element, preview],
    buttons: [apply, formButton('Cancel', { onclick: () => dialog.close() })],
    submitOnEnter: true,
  })
  /** The model as it was when the form was filled; the preview compares against it. */
  let loaded: ModelRecord | undefined
  /** The same model with the references that a partly failed Apply has already saved. */
  let saved: ModelRecord | undefined
  let isApplying = false

  const models = await picker.load(dialog, preselected)
  if (!models) return
  picker.control.onchange = () => loadModelIntoForm(models)
  loadModelIntoForm(models)

  function loadModelIntoForm(models: ModelRecord[]) {
    saved = models.find(({ name, microsoft }) => name === picker.control.value && !microsoft)!
    loaded = { ...saved }
    parameters.load(loaded)
    references.load(loaded, models)
    dialog.status.clear()
    refreshPreview()
  }

  function refreshPreview() {
    if (!loaded) return
    const lines = modelChangeLines(loaded, parameters.patch(), references.references())
    preview.textContent = lines.join('\n') || '(no changes)'
    apply.disabled = isApplying || lines.length === 0
  }

  async function applyModelUpdate() {
    if (!loaded || !saved) return
    const model = saved
    const patch = parameters.patch()
    const problem = parameters.firstProblem(patch)
    if (problem) return dialog.showFailure(problem.message, problem.control)

    const { added } = referenceDiff(loaded.moduleReferences, references.references())
    isApplying = true
    const result = await dialog.whileBusy(apply, 'applying…', () =>
      saveChanges(shown, model, patch, references.references()).catch(ipcFailure('update failed')),
    )
    isApplying = false
    if (!result.ok) {
      refreshPreview()
      return dialog.showFailure(result.reason)
    }
    dialog.close()
    const consequence = added.length > 0 ? ` — future builds order after ${added.join(', ')}` : ''
    showToast(`model "${model.name}" updated${consequence}`)
  }
}

/**
 * Sends the changes one by one and stops at the first refusal. It keeps `model.moduleReferences` up to date, so that
 * a retry doesn't remove a reference twice, which the host would refuse.
 */
async function saveChanges(
  { models }: ContextBridge,
  model: ModelRecord,
  patch: ModelDescriptorPatch,
  references: string[],
): Promise<Result> {
  const { added, removed } = referenceDiff(model.moduleReferences, references)
  if (Object.keys(patch).length > 0) {
    const result = await models.update(model.name, patch)
    if (!result.ok) return result
  }
  const steps = [
    ...removed.map((entry) => () => models.removeReference(model.name, entry)),
    ...added.map((entry) => () => models.addReference(model.name, entry)),
  ]
  for (const step of steps) {
    const result = await step()
    if (!result.ok) return result
    model.moduleReferences = result.moduleReferences
  }
  return { ok: true }
}

/** Returns a row of buttons, one for each labelled panel; each shows its panel and hides the others. */
function createTabButtons(panels: Record<string, HTMLElement>, initial: HTMLElement): HTMLElement {
  const tabs = Object.entries(panels).map(([label, panel]) => ({
    panel,
    button: toolButton(label, { onclick: () => show(panel) }),
  }))
  function show(shown: HTMLElement) {
    for (const { panel, button } of tabs) {
      panel.hidden = panel !== shown
      button.ariaPressed = String(panel === shown)
    }
  }
  show(initial)
  return h('div', { className: 'model-tabs' }, ...tabs.map(({ button }) => button))
}
