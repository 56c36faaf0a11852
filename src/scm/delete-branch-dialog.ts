/*
 * Lets the user pick a branch, and allows its deletion once the host has told which commits would
 * be lost. Each choice starts a request whose answer fills `chosen` and enables the button. The
 * promise is settled when the dialog closes, with `chosen` if Delete was clicked and null
 * otherwise. `commitList` also words the question that is asked before a detached HEAD is left.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import type { GitUnsharedCommits } from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { formButton } from '../widgets/buttons'
import { createSelectField } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'

interface BranchToDelete {
  name: string
  /** The commit that the branch named when the user decided. */
  tip: string
}

/** Asks which branch to delete, and names the commits that would be lost. Resolves to null when cancelled. */
export function askBranchToDelete(
  root: string,
  names: string[],
  signal: AbortSignal,
): Promise<BranchToDelete | null> {
  return new Promise((resolve) => {
    const latest = createLatest()
    let chosen: BranchToDelete | undefined
    let isAccepted = false
    const placeholder = { value: '', label: 'Choose a branch…' }
    const branch = createSelectField('Branch', [placeholder, ...names], {
      id: 'git-delete-branch-name',
      onchange: () => void showLoss(),
    })
    const loss = h('p', { className: 'dialog-message' })
    const deleteButton = formButton('Delete', {
      primary: true,
      disabled: true,
      // The flag is set before the dialog closes, because `onClose` reads it. Closing in another
      // way leaves it false, which gives null.
      onclick() {
        isAccepted = true
        dialog.close()
      },
    })
    const dialog = openModalDialog({
      id: 'git-confirm',
      title: 'Delete Branch',
      content: [branch.element, loss],
      buttons: [deleteButton, formButton('Cancel', { onclick: () => dialog.requestClose() })],
      submitOnEnter: true,
      signal,
      onClose: () => resolve(isAccepted && chosen ? chosen : null),
    })

    async function showLoss() {
      // Begun before the check for an empty name, so that a return to the placeholder also
      // outdates a request that is still running.
      const isCurrent = latest.begin()
      const name = branch.control.value
      chosen = undefined
      deleteButton.disabled = true
      loss.textContent = ''
      dialog.status.clear()
      if (!name) return
      try {
        const unshared = await bridge.git.unsharedCommits(root, name)
        if (!isCurrent()) return
        // The tip comes from the same answer as the commits in the text, so the deletion refers to
        // the state that the user was shown.
        chosen = { name, tip: unshared.tip }
        loss.textContent = `Delete branch '${name}'? ${commitList(unshared)}`
        loss.classList.toggle('text-error', unshared.count > 0)
        deleteButton.disabled = false
      } catch (error) {
        if (isCurrent()) dialog.status.showError(messageOf(error))
      }
    }
  })
}

/** Describes commits that are about to be lost. */
export function commitList({ count, commits }: GitUnsharedCommits): string {
  if (count === 0) return 'All of its commits are on other branches, remote branches or tags.'
  const rows = commits.map(({ oid, message }) => `${oid} ${message}`)
  // With a count of 5 and 3 commits listed, this adds "… and 2 more".
  if (count > commits.length) rows.push(`… and ${count - commits.length} more`)
  return `No other branch, remote branch or tag has ${count === 1 ? 'this commit' : `these ${count} commits`}:\n${rows.join('\n')}`
}
