/*
 * Builds the list row of one saved session, with a button that loads it and buttons that rename
 * and delete it. Both changes go through `applyChange`, which awaits the bridge's reply and then
 * either refreshes the list or shows the error. Renaming swaps the main button for a text field
 * and back again. Deleting keeps its armed state in a CSS class on the button, which a timer or
 * the second click removes.
 */
import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import editIcon from '@vscode/codicons/src/icons/edit.svg?raw'
import trashIcon from '@vscode/codicons/src/icons/trash.svg?raw'
import type { ChatSessionMeta } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { createIcon } from '../widgets/icon'
import { createInlineNameField } from '../widgets/inline-name-field'
import { orRefusal } from './chat-request'
import { chatRelativeTime } from './relative-time'

const DELETE_CONFIRM_MS = 2500
const CONFIRM_CLASS = 'chat-history-action-confirm'

interface SessionRowActions {
  load(id: string): void
  refresh(): void
  setStatus(text: string): void
}

/** A saved session in the History dropdown, with rename and a delete that takes two clicks. */
export function sessionRow(
  { id, title, updatedAt }: ChatSessionMeta,
  actions: SessionRowActions,
): HTMLElement {
  let disarmTimer: number | undefined
  // Empty for an invalid `updatedAt`; the tooltip then shows the title alone, not "Invalid Date".
  const age = chatRelativeTime(updatedAt, Date.now())
  const label = h('span', { className: 'chat-history-session-title row-text' }, title)
  const main = h(
    'button',
    {
      className: 'chat-history-session-main',
      title: age ? `${title} — ${new Date(updatedAt).toLocaleString()}` : title,
      onclick: () => actions.load(id),
    },
    label,
    h('span', { className: 'chat-history-session-time note' }, age),
  )
  const className = 'chat-history-action'
  const renameButton = iconButton({ svg: editIcon }, 'Rename session', { className, onclick: startRename })
  const deleteButton = iconButton({ svg: trashIcon }, 'Delete session', { className, onclick: onDeleteClick })
  const rowClass = 'chat-history-item chat-history-session chat-history-session-row row'
  return h('div', { className: rowClass }, main, renameButton, deleteButton)

  /** Refreshes the dropdown, or reports the refusal. Returns whether the change was made. */
  async function applyChange(request: Promise<ErrorResult>, fallbackError: string) {
    const result = await orRefusal(request)
    if (result.ok) actions.refresh()
    else actions.setStatus(result.error || fallbackError)
    // The rename field gets this as the answer of its `accept`; the delete ignores it.
    return result.ok
  }

  function startRename() {
    // While the field is shown, `main` is detached. Replacing it again would do nothing, and the
    // second field would never appear.
    if (!main.isConnected) return
    const input = createInlineNameField({
      text: title,
      ariaLabel: 'Session title',
      className: 'chat-history-rename',
      accept: (newTitle) => applyChange(bridge.chat.renameSession(id, newTitle), 'rename failed'),
      onEnd(newTitle, byKey) {
        if (newTitle !== null) label.textContent = newTitle
        // `main` must be back in the document before it can take the focus.
        input.replaceWith(main)
        if (byKey) main.focus()
      },
    })
    main.replaceWith(input)
    input.focus()
    input.select()
  }

  function onDeleteClick() {
    // The first click arms the button, and a second within 2500 ms deletes.
    if (deleteButton.classList.contains(CONFIRM_CLASS)) {
      // Stops the timer and restores the icon at once, so a refused delete leaves a button that
      // needs two clicks again.
      disarm()
      void applyChange(bridge.chat.deleteSession(id), 'delete failed')
      return
    }
    deleteButton.classList.add(CONFIRM_CLASS)
    deleteButton.textContent = 'Delete?'
    disarmTimer = window.setTimeout(disarm, DELETE_CONFIRM_MS)
  }

  function disarm() {
    clearTimeout(disarmTimer)
    deleteButton.classList.remove(CONFIRM_CLASS)
    deleteButton.replaceChildren(createIcon({ svg: trashIcon }))
  }
}
