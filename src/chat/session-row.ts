import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import editIcon from '@vscode/codicons/src/icons/edit.svg?raw'
import trashIcon from '@vscode/codicons/src/icons/trash.svg?raw'
import type { ChatSessionMeta } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { createIcon } from '../widgets/icon'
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
  const age = chatRelativeTime(updatedAt, Date.now())
  const main = h(
    'button',
    {
      className: 'chat-history-session-main',
      title: age ? `${title} — ${new Date(updatedAt).toLocaleString()}` : title,
      onclick: () => actions.load(id),
    },
    h('span', { className: 'chat-history-session-title row-text' }, title),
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
    return result.ok
  }

  function startRename() {
    if (!main.isConnected) return
    let finished = false
    const input = h('input', {
      className: 'chat-history-rename',
      ariaLabel: 'Session title',
      value: title,
      onblur: () => finish(input.value.trim()),
      onkeydown(event) {
        event.stopPropagation()
        if (event.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        void finish(event.key === 'Enter' ? input.value.trim() : title)
      },
    })
    main.replaceWith(input)
    input.focus()
    input.select()

    async function finish(newTitle: string) {
      if (finished) return
      finished = true
      const isChanged = newTitle !== '' && newTitle !== title
      if (isChanged && (await applyChange(bridge.chat.renameSession(id, newTitle), 'rename failed'))) return
      const hadFocus = document.activeElement === input
      input.replaceWith(main)
      if (hadFocus) main.focus()
    }
  }

  function onDeleteClick() {
    if (deleteButton.classList.contains(CONFIRM_CLASS)) {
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
