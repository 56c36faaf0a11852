import { byId, waitFor } from './page-access'

const DIALOG_TIMEOUT_MS = 5000

export const activePanelTab = () =>
  document.querySelector('#dock-bottom .panel-tab.active')?.textContent ?? null

export const buildOutput = () => byId('build-output')?.textContent ?? ''

/** The scaffold, package and build dialogs share their element ids. */
export const openDialog = () => byId('scaffold-overlay')

export const waitForDialog = () => waitFor(openDialog, DIALOG_TIMEOUT_MS)

/** Does nothing if no dialog is open. One that stayed open after a failure would block the following checks. */
export function cancelDialog(): void {
  byId('scaffold-cancel')?.click()
  // The question about what the check has typed.
  byId('discard-overlay')?.querySelector<HTMLElement>('.primary')?.click()
}
