/*
 * Clicking the button asks the bridge for the saved sessions, adds this chat's prompts and
 * replaces all rows with the result. Whether the dropdown is open is stored only in
 * `element.hidden`, which is checked again once the sessions arrive. Session rows get callbacks
 * that load a session or redraw the open list.
 */
import './history-dropdown.css'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { ChatSessionMeta } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { toolButton } from '../widgets/buttons'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import type { SentPrompt } from './conversation'
import { sessionRow } from './session-row'

const MAX_SESSIONS_WITHOUT_FILTER = 8
const PROMPT_LABEL_LENGTH = 80

interface HistoryOptions {
  prompts(): SentPrompt[]
  loadSession(id: string): void
  setStatus(text: string): void
}

/** The History button and its dropdown of saved sessions and this chat's prompts. */
export function createHistoryDropdown({ prompts, loadSession, setStatus }: HistoryOptions) {
  const element = h('div', { className: 'chat-history-dropdown raised', hidden: true })
  const button = toolButton('History', {
    className: 'chat-header-btn',
    title: "Saved sessions and this session's prompts",
    ariaExpanded: 'false',
    onclick: () => (element.hidden ? showChatHistory(false) : closeHistory()),
  })
  addRowKeys(element)
  element.onkeydown = button.onkeydown = (event) => {
    if (event.key === 'Escape') closeHistory()
  }
  listen(document, 'click', (event) => {
    // The event's path still includes a clicked element that its own handler has removed.
    if (!event.composedPath().some((target) => target === element || target === button)) closeHistory()
  })

  return { element, button, closeHistory }

  function closeHistory() {
    // Must run before hiding, because a hidden element can't keep focus. Focus that is already
    // elsewhere isn't pulled back to the button.
    if (element.contains(document.activeElement)) button.focus()
    element.hidden = true
    button.ariaExpanded = 'false'
  }

  async function showChatHistory(isRefresh: boolean) {
    // A failed request counts as no sessions, so the prompts can still be shown.
    const sessions = await bridge.chat.listSessions().catch((error) => {
      setStatus(`saved sessions unavailable — ${messageOf(error)}`)
      return []
    })
    // Opening (false) goes on only if the dropdown is still hidden, a refresh (true) only if it is
    // still open. So a refresh that ends after closing doesn't reopen it, and the second of two
    // quick openings draws nothing.
    if (isRefresh === element.hidden) return
    const items = [...renderSessions(sessions), ...renderPrompts()]
    if (items.length === 0)
      items.push(h('p', { className: 'chat-history-empty empty-message' }, 'No prompts yet this session'))
    keepRowFocus(element, () => element.replaceChildren(...items))
    element.hidden = false
    button.ariaExpanded = 'true'
    // Focus that the user moved elsewhere during the wait stays there.
    if (document.activeElement === button) element.querySelector<HTMLElement>('input, button')?.focus()
  }

  function renderSessions(sessions: ChatSessionMeta[]): HTMLElement[] {
    if (sessions.length === 0) return []
    const actions = {
      load(id: string) {
        closeHistory()
        loadSession(id)
      },
      refresh: () => showChatHistory(true),
      setStatus,
    }
    const rows = sessions.map((session) => sessionRow(session, actions))
    const filter = h('input', {
      className: 'chat-history-filter',
      placeholder: 'Filter sessions…',
      oninput() {
        const text = filter.value.trim().toLowerCase()
        for (const [index, row] of rows.entries()) {
          // Rows and sessions have the same order, so the index pairs them. An empty filter is
          // part of every title and shows all rows.
          row.hidden = !sessions[index]!.title.toLowerCase().includes(text)
          // The arrow keys visit every element of class "row".
          row.classList.toggle('row', !row.hidden)
        }
      },
      onkeydown(event) {
        // Typing doesn't reach key handlers further up, while Escape bubbles to the dropdown and
        // closes it.
        if (event.key !== 'Escape') event.stopPropagation()
      },
    })
    // Eight sessions get no filter field, nine do.
    const hasFilter = sessions.length > MAX_SESSIONS_WITHOUT_FILTER
    return [sectionHeading('Saved sessions'), ...(hasFilter ? [filter] : []), ...rows]
  }

  function renderPrompts(): HTMLElement[] {
    const rows = prompts().map(({ text, bubble }) => {
      // A prompt of 81 characters is cut to 80 and an ellipsis, while the tooltip keeps the whole
      // text.
      const label = text.length > PROMPT_LABEL_LENGTH ? `${text.slice(0, PROMPT_LABEL_LENGTH)}…` : text
      const onclick = () => {
        bubble.scrollIntoView({ block: 'center' })
        closeHistory()
      }
      return h(
        'button',
        { className: 'chat-history-item row', title: text, onclick },
        h('span', { className: 'row-text' }, label),
      )
    })
    return rows.length > 0 ? [sectionHeading('This session'), ...rows] : []
  }
}

function sectionHeading(text: string) {
  return h('div', { className: 'chat-history-section section-heading' }, text)
}
