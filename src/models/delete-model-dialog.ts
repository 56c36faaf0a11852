/*
 * Lets the user pick a non-Microsoft model and asks the host to delete it, at first by way of the
 * Recycle Bin. If the host refuses but allows permanent deletion, a second button appears that
 * repeats the request with that flag. Both buttons share one function, which locks the picker
 * while the request runs.
 */
import type { DeleteModelResult } from '../../host/models/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { createCustomModelPicker, ipcFailure, openModelDialog } from './model-dialog'

const ID = 'model-tarnforge-delete'
const WARNING = 'The model folder is moved to the Recycle Bin; every element XML inside is deleted with it.'

/** Delete Model. The host asks for confirmation before it deletes anything. */
export async function openDeleteModelDialog(preselected: string): Promise<void> {
  const context = bridge.currentContext()
  const picker = createCustomModelPicker(`${ID}-picker`, {
    isOffered: ({ microsoft }) => !microsoft,
    labelOf: ({ name, sharedFolder }) => (sharedFolder ? `${name} (shared folder)` : name),
  })
  const commit = formButton('Delete…', {
    id: `${ID}-commit`,
    primary: true,
    disabled: true,
    onclick: () => deleteModel(false),
  })
  // Created up front but left out of the dialog's buttons; it enters the page only after a refusal
  // that permits it.
  const deletePermanently = formButton('Delete PERMANENTLY (no Recycle Bin)', {
    id: `${ID}-permanent`,
    className: 'model-delete-permanent',
    onclick: () => deleteModel(true),
  })
  const dialog = openModelDialog(ID, {
    title: 'Delete Model',
    content: [picker.element, h('p', { className: 'note text-warning' }, WARNING)],
    buttons: [commit, formButton('Cancel', { onclick: () => dialog.requestClose() })],
  })
  picker.control.onchange = () => {
    // Permanent deletion is offered only for the model that couldn't be moved to the recycle bin.
    deletePermanently.remove()
    dialog.status.clear()
  }
  // Stays disabled when the list fails to load or holds no model to offer.
  commit.disabled = !(await picker.load(dialog, preselected))

  async function deleteModel(permanent: boolean) {
    const name = picker.control.value
    const [button, otherButton] = permanent ? [deletePermanently, commit] : [commit, deletePermanently]
    // `whileBusy` is given only the clicked button, so the other one and the picker are locked
    // here.
    picker.control.disabled = otherButton.disabled = true
    const result: DeleteModelResult = await dialog.whileBusy(button, 'deleting…', () =>
      context.models.delete(name, permanent).catch(ipcFailure('delete failed')),
    )
    // Unlocked before the result is examined, so the user can retry after a refusal or a
    // cancellation.
    picker.control.disabled = otherButton.disabled = false
    if (result.ok) {
      dialog.close()
      showToast(`model "${name}" ${permanent ? 'permanently deleted' : 'moved to the Recycle Bin'}`)
    } else if (!result.canceled) {
      // Skipped when the user canceled the host's confirmation: the dialog then just stays open.
      dialog.showFailure(result.reason)
      // Inserting the same element again only moves it, so repeated refusals don't add a second
      // button.
      if (result.canPermanentDelete) dialog.parts.footer.before(deletePermanently)
    }
  }
}
