/*
 * Runs the dialog that edits one model's parameters and references. Choosing a model fills both
 * tabs from its record, and each edit recomputes the change lines, which feed the preview and
 * decide whether Apply is enabled. Apply and the question asked on switching models both save
 * through `saveChanges`. The closures share `loaded`, the record that changes are measured
 * against, so it must be replaced whenever the form is refilled.
 */
import { isOwnModel } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ModelRecord } from '../../host/models/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { askAboutChanges } from '../files/saving'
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
  // Taken once on opening; `saveChanges` sends its update through this object rather than fetching
  // the context again.
  const context = bridge.currentContext()
  const picker = createCustomModelPicker(`${ID}-picker`, { isOffered: isOwnModel })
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
    buttons: [apply, formButton('Cancel', { onclick: () => dialog.requestClose() })],
    submitOnEnter: true,
    // Apply is enabled just when the preview lists changes, so the button doubles as the flag for
    // unsaved entries.
    hasEntries: () => !apply.disabled,
  })
  /** The model as it was when the form was filled; the preview compares against it. */
  let loaded: ModelRecord | undefined
  let isApplying = false

  // Without models there is nothing to edit, so the form stays unfilled and `loaded` undefined.
  let models = await picker.load(dialog, preselected)
  if (!models) return
  picker.control.onchange = () => void selectModel().catch(reportUnexpected)
  loadModelIntoForm(models)

  async function selectModel() {
    const chosen = picker.control.value
    if (loaded && !apply.disabled) {
      const { name } = loaded
      // The form belongs to this model until the question is answered.
      picker.control.value = name
      // Cancel, or a save that fails, returns with the picker back on the old model and its edits
      // still in the form. Any other answer goes on, and the edits are overwritten by the load
      // below.
      const answer = await askAboutChanges(`model "${name}"`)
      if (answer === 'cancel' || (answer === 'save' && !(await saveChanges()))) return
      // After a save the records in `models` are out of date, so they are listed again. If that
      // fails, the earlier list stays in use.
      const listing = answer === 'save' ? await bridge.models.list() : undefined
      if (listing?.ok) models = listing.models
      // Setting the value from code fires no change event, so this doesn't start `selectModel`
      // again.
      picker.control.value = chosen
    }
    loadModelIntoForm(models!)
  }

  function loadModelIntoForm(models: ModelRecord[]) {
    // The assertion relies on the picker's value naming a non-Microsoft model of this list.
    loaded = models.find(({ name, microsoft }) => name === picker.control.value && !microsoft)!
    parameters.load(loaded)
    references.load(loaded, models)
    dialog.status.clear()
    // Comes after both loads, because it reads the tabs' current values and compares them with
    // `loaded`.
    refreshPreview()
  }

  function refreshPreview() {
    if (!loaded) return
    const lines = modelChangeLines(loaded, parameters.patch(), references.references())
    preview.textContent = lines.join('\n') || '(no changes)'
    // Without `isApplying`, an edit made while the update is running would enable Apply again.
    apply.disabled = isApplying || lines.length === 0
  }

  async function applyModelUpdate() {
    // When saving fails the dialog stays open, with the entries and the reason on show.
    if (await saveChanges()) dialog.close()
  }

  /** Returns whether the model was updated. */
  async function saveChanges(): Promise<boolean> {
    if (!loaded) return false
    const { name, moduleReferences } = loaded
    const patch = parameters.patch()
    const problem = parameters.firstProblem(patch)
    if (problem) {
      dialog.showFailure(problem.message, problem.control)
      return false
    }

    const changes = referenceDiff(moduleReferences, references.references())
    isApplying = true
    const result = await dialog.whileBusy(apply, 'applying…', () =>
      context.models.update(name, patch, changes).catch(ipcFailure('update failed')),
    )
    // Reset before `refreshPreview`, which would otherwise leave Apply disabled after a failure
    // and block a second try.
    isApplying = false
    if (!result.ok) {
      refreshPreview()
      dialog.showFailure(result.reason)
      return false
    }
    const { added } = changes
    // With `added` as ['Fleet', 'Rental'] the toast ends in " — future builds order after Fleet,
    // Rental". Removed references aren't mentioned.
    const consequence = added.length > 0 ? ` — future builds order after ${added.join(', ')}` : ''
    showToast(`model "${name}" updated${consequence}`)
    return true
  }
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
  // Sets `hidden` and the pressed state of every tab once, so that just one panel is visible
  // before the first click.
  show(initial)
  return h('div', { className: 'model-tabs' }, ...tabs.map(({ button }) => button))
}
