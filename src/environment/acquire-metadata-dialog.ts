/*
 * Asks for the URL of a metadata zip, has the host download and extract it, and shows the outcome.
 * acquire() checks the URL in the page first, then waits for the host and ends in one of three
 * ways: done, canceled or error. The phase is also kept in the status element's dataset. The
 * caller's callback runs only after a successful download.
 */
import { failedWith } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { sourceUrlRefusal } from '@tarn-forge/environment/source-url'
import { bridge } from '../bridge'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { createTextField } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'

/** Has the host download the active UDE profile's metadata. Closing the dialog cancels the download. */
export function openAcquireMetadataDialog(onAcquired: () => void): void {
  // Taken once when the dialog opens, so the download is started for the context that was current
  // then.
  const context = bridge.currentContext()
  const source = createTextField('Source URL', {
    id: 'env-acquire-source',
    placeholder: 'https://… metadata zip URL for this environment',
  })
  const runButton = formButton('Acquire', { id: 'env-acquire-run', primary: true, onclick: acquire })
  const dialog = openModalDialog({
    id: 'env-acquire-overlay',
    ids: { box: 'env-acquire', status: 'env-acquire-progress' },
    title: 'Acquire UDE Metadata',
    content: [source.element],
    buttons: [runButton, formButton('Cancel', { onclick: () => dialog.requestClose() })],
    submitOnEnter: true,
    cancelsWork: true,
    onClose() {
      if (isRunning) bridge.env.cancelAcquire().catch(reportUnexpected)
    },
  })
  // Is true only while the host works on the download, so closing the dialog before or after that
  // cancels nothing.
  let isRunning = false
  const { dataset } = dialog.status.element

  async function acquire() {
    const url = source.control.value.trim()
    const refusal = sourceUrlRefusal(url)
    if (refusal) return fail(refusal, source.control)

    dataset.phase = 'running'
    isRunning = true
    const result = await dialog.whileBusy(runButton, 'downloading + extracting metadata zip…', () =>
      context.env.acquireMetadata(url).catch(failedWith),
    )
    // Has to be reset before the dialog closes below, or onClose would cancel a download that has
    // already ended.
    isRunning = false
    if (!result.ok) {
      // A cancellation is recognized by the presence of the key, and is reported as a neutral
      // message, not as a failure.
      if ('canceled' in result) return reportCanceled(result.error)
      return fail(result.error || 'metadata acquisition failed')
    }
    dataset.phase = 'done'
    const { entries, root, keptFolder } = result
    const kept = keptFolder ? `. The old folder is kept at ${keptFolder}` : ''
    dialog.status.show(`metadata acquired (${entries} entries) — root: ${root}${kept}`, 'ok')
    showToast(`UDE metadata acquired — the profile root now points at it${kept}`)
    // The user needs time to read where the old folder is.
    if (keptFolder)
      dialog.showPage({ content: [], buttons: [formButton('Close', { onclick: () => dialog.close() })] })
    else dialog.close()
    onAcquired()
  }

  function reportCanceled(message: string) {
    dataset.phase = 'canceled'
    // If the user canceled by closing the dialog, its status line is gone, and a toast takes over.
    if (dialog.isOpen()) dialog.status.show(message)
    else showToast(message)
  }

  function fail(message: string, invalidControl?: HTMLElement) {
    dataset.phase = 'error'
    dialog.showFailure(message, invalidControl)
  }
}
