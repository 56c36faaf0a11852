/*
 * Checks the project dialog and the wizard dialog, and sends a wizard request through preview and
 * commit. Some probes dispatch the page event that opens a dialog, while others expect it to have
 * been requested already and only look for it. Apart from the plain check for an open project
 * dialog, the dialog probes also try to close what they looked at.
 */
import { dispatch } from '../../../src/dom/page-events'
import type { Probe } from '../probe-types'
import type { ProjectProbes } from '../records/projects'
import { byId, sleep, waitFor } from './page-access'

const OPEN_TIMEOUT_MS = 5000
const WIZARD_OPEN_TIMEOUT_MS = 1500

const projectDialog = () => byId('project-wizard-overlay')

export const projectWizardProbe: Probe<ProjectProbes['projectWizardProbe']> = async () => {
  const dialog = await waitFor(projectDialog, OPEN_TIMEOUT_MS)
  if (!dialog) return { opened: false }
  // The selector for the seed option also demands that it is checked, so an unchecked box is
  // reported as missing.
  const has = (selector: string) => dialog.querySelector(selector) !== null
  return {
    opened: true,
    hasName: has('#project-wizard-name'),
    hasModel: has('#project-wizard-model'),
    hasLocation: has('#project-wizard-location'),
    hasBrowse: has('#project-wizard-browse'),
    hasSeedAi: has('#project-wizard-seed-ai:checked'),
    dismissed: cancelProjectDialog(),
  }
}

/** The dialog must exist as soon as the event has been dispatched. */
export const projectEventProbe: Probe<ProjectProbes['projectEventProbe']> = async () => {
  dispatch('xpp:project-new')
  return { opened: projectDialog() !== null, dismissed: cancelProjectDialog() }
}

export const openProjectProbe: Probe<ProjectProbes['openProjectProbe']> = async () => ({
  overlayOpen: projectDialog() !== null,
})

export const wizardEntryProbe: Probe<ProjectProbes['wizardEntryProbe']> = async () => {
  if (typeof window.tarnForge.wizard?.preview !== 'function') return { ipcReady: false }
  dispatch('xpp:new-object', { kind: 'wizard', wizardId: 'enum', prefill: {} })
  const dialog = await waitFor(() => byId('wizard-overlay'), WIZARD_OPEN_TIMEOUT_MS)
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  await sleep(200)
  return { ipcReady: true, uiOpened: dialog !== null }
}

export const wizardCommitProbe: Probe<ProjectProbes['wizardCommitProbe']> = async (request) => {
  const { wizard } = window.tarnForge
  const preview = await wizard.preview(request)
  // Each call is made only if the one before succeeded, and null means it was not tried. The same
  // request is committed twice, to record the answer when its result already exists.
  const commit = preview.ok ? await wizard.commit(request) : null
  const recommit = commit?.ok ? await wizard.commit(request) : null
  return { preview, commit, recommit }
}

/** Returns true if the dialog is gone immediately. */
function cancelProjectDialog(): boolean {
  byId('project-wizard-cancel')?.click()
  // This is also true if there was no dialog to begin with, so it only means something together
  // with the opened flag.
  return projectDialog() === null
}
