import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import type { Workbench } from '../workbench/workbench'
import type { TourHandle } from './guided-tour'

/** Shows What's New after an update and the tour on a new installation, and both from the Help menu. */
export function startOnboarding({ layout, menus }: Workbench): void {
  let tour: TourHandle | undefined
  let hasOpenedPanel = false

  menus.handle('menu:help-tour', () => void startTour().catch(reportUnexpected))
  menus.handle('menu:help-whats-new', () => {
    showNotesOnRequest().catch(() => showToast("What's New is unavailable", 'error'))
  })
  // One after the other: the tour points at parts of the window that the dialog would cover.
  showUnseenNotes().catch(reportUnexpected).then(startPendingTour).catch(reportUnexpected)

  async function startPendingTour() {
    if ((await bridge.firstRun.tourStatus()) === 'pending') await startTour()
  }

  async function startTour() {
    const { runGuidedTour } = await import('./guided-tour')
    tour?.stop()
    // One step points at the bottom panel, which is hidden on a new installation.
    if (!layout.isPanelVisible()) {
      layout.togglePanel()
      hasOpenedPanel = true
    }
    tour = runGuidedTour(finishTour)
  }

  function finishTour() {
    if (hasOpenedPanel && layout.isPanelVisible()) layout.togglePanel()
    hasOpenedPanel = false
    bridge.firstRun.markTourDone().catch(reportUnexpected)
  }
}

async function showUnseenNotes() {
  const { pending, version, markdown } = await bridge.whatsNew.pending()
  if (pending && markdown !== null) await showNotes(version, markdown)
}

async function showNotesOnRequest() {
  const { version, markdown } = await bridge.whatsNew.pending({ includeSeen: true })
  if (markdown === null) showToast('No changelog is available for this build')
  else await showNotes(version, markdown)
}

async function showNotes(version: string, markdown: string) {
  const { showWhatsNew } = await import('./whats-new')
  // Marked before the dialog closes, so that a window opened meanwhile doesn't show the notes too.
  bridge.whatsNew.markSeen().catch(reportUnexpected)
  await showWhatsNew(version, markdown)
}
