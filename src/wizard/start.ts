/*
 * Connects editor actions, commands and page events to the wizard dialog, whose module is loaded
 * lazily. The actions and commands registered here only dispatch 'xpp:new-object', so they share
 * one listener, which checks the request and claims the focus before the dialog opens. After a
 * commit, a callback reloads the tree, refreshes the documents and opens the first new file where
 * the user chose.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isWizardId, WIZARD_IDS, WIZARDS } from '@tarn-forge/common/wizards'
import type { ContextBridge } from '../../host/bridge/channels'
import { bridge } from '../bridge'
import { claimForDialog } from '../dom/focus-claim'
import { dispatch, onPageEvent, type WizardPrefill } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

/** Long enough for the start-up to finish first. */
const PRELOAD_DELAY_MS = 3000

export function startWizards({
  editorGroups,
  documents,
  commands,
}: Pick<Workbench, 'editorGroups' | 'documents' | 'commands'>): void {
  installWizardLauncher(documents.refresh)
  // Loading the wizards on first use would be a noticeable wait.
  setTimeout(() => requestIdleCallback(() => void loadWizards().catch(reportUnexpected)), PRELOAD_DELAY_MS)
  for (const wizardId of WIZARD_IDS) {
    const id = `xpp.wizard.${wizardId}`
    const label = `${WIZARDS[wizardId].title} (Wizard)…`
    const run = () => dispatch('xpp:new-object', { kind: 'wizard', wizardId })
    editorGroups.addEditorAction({ id, label: `X++: ${label}`, run })
    commands.register({ id, title: label, category: 'X++', run })
  }
}

/** `refreshDocuments` runs after a commit, which may have changed a menu that is open in an editor. */
export function installWizardLauncher(refreshDocuments: () => void): void {
  onPageEvent('xpp:new-object', (request) => {
    if (request?.kind !== 'wizard' || typeof request.wizardId !== 'string') return
    const { wizardId, prefill = {}, context = bridge.currentContext() } = request
    claimForDialog(() => openWizard(wizardId, prefill, context)).catch(reportUnexpected)
  })
  onPageEvent('xpp:wizard-open-designer', (detail) => dispatch('xpp:open-designer', detail))

  async function openWizard(id: string, prefill: WizardPrefill, context: ContextBridge) {
    if (!isWizardId(id)) return console.warn(`[wizard] unknown wizardId "${id}"`)
    const { openWizardDialog } = await loadWizards()
    // Only the first committed path is opened. When `isBehind` is true, even the choice 'designer'
    // ends in 'xpp:open-file', which passes the flag on; the designer event carries only the path.
    await openWizardDialog(id, prefill, context, ([relPath], openAfter, isBehind) => {
      dispatch('xpp:aot-reload')
      refreshDocuments()
      // An empty list of paths leaves `relPath` undefined, but the reload and refresh above have
      // run by then.
      if (relPath === undefined || openAfter === 'nothing') return
      if (openAfter === 'designer' && !isBehind) dispatch('xpp:wizard-open-designer', { relPath })
      else dispatch('xpp:open-file', { relPath, isNew: true, isBehind })
    })
  }
}

function loadWizards() {
  // A module that has loaded is kept, so the preload and later openings share it.
  return import('./wizard-dialog')
}
