import './approval-dock.css'
import type { ChatApprovalRequest } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { isCharacter } from '../dom/is-character'
import { toolButton } from '../widgets/buttons'

const OUTCOME_TEXTS = {
  approved: (action: string) => `✓ ${action} — approved`,
  denied: (action: string) => `✗ ${action} — denied`,
  expired: (action: string) => `✗ ${action} — approval expired (denied)`,
}
const CHANGE_CLASSES: Record<string, string> = { '+': 'chat-diff-added', '-': 'chat-diff-removed' }
/** The browser lays out only the parts in view, but each of them as a whole. */
const MAX_PART_LINES = 200
/** Unchanged lines that are shown above the first change when the preview opens, if there is room. */
const CONTEXT_LINES = 3

interface ApprovalDockOptions {
  addNotice(text: string): void
  focusPrompt(): void
  onPreviewToggled(visible: boolean): void
  onOpenChanged(isOpen: boolean): void
}

/** Shows one pending approval at a time. */
export function createApprovalDock({
  addNotice,
  focusPrompt,
  onPreviewToggled,
  onOpenChanged,
}: ApprovalDockOptions) {
  const element = h('div', { className: 'chat-approval-dock', hidden: true })
  let pending: ChatApprovalRequest | undefined
  /** What was approved, until its call has ended. */
  let approvedAction: string | undefined

  return {
    element,
    clearApproval,
    /** Call this when a tool call has ended. Pass the error if no trace of this window has it. */
    endCall(error?: string) {
      // It can't be approved any more.
      clearApproval()
      if (approvedAction && error) addNotice(`✗ ${approvedAction} — failed: ${error}`)
      approvedAction = undefined
    },
    isOpen: () => pending !== undefined,
    expire: () => resolveApproval('expired'),
    /** For an answer that was given in another window. */
    showAnswer(approvalId: string, approved: boolean) {
      if (pending?.approvalId === approvalId) resolveApproval(approved ? 'approved' : 'denied')
    },
    focus: () => element.querySelector<HTMLElement>('.chat-approval-approve')?.focus(),
    /** Returns whether it updates the approval that is shown already. */
    showApproval(request: ChatApprovalRequest) {
      const isUpdate = request.replaces !== undefined && request.replaces === pending?.approvalId
      const isReviewing = isUpdate && element.querySelector('.chat-approval-preview:not([hidden])') !== null
      const focused = element.contains(document.activeElement) ? document.activeElement!.className : ''
      if (!isUpdate) resolveApproval('expired')
      pending = request
      approvedAction = undefined
      const approval = renderApproval(request, answer, focusPrompt, onPreviewToggled)
      element.replaceChildren(approval)
      element.hidden = false
      if (isReviewing) approval.querySelector<HTMLElement>('.chat-approval-review')?.click()
      // The next Enter would otherwise press another button than the user has chosen.
      if (isUpdate && focused) approval.querySelector<HTMLElement>(`[class='${focused}']`)?.focus()
      onOpenChanged(true)
      return isUpdate
    },
  }

  async function answer(approved: boolean) {
    if (!pending) return
    const { approvalId, action } = pending
    if (approved) approvedAction = action
    clearApproval()
    focusPrompt()
    // Otherwise the change is no longer the one that was shown, and the host asks again.
    if (await bridge.chat.respond(approvalId, approved))
      addNotice(OUTCOME_TEXTS[approved ? 'approved' : 'denied'](action))
  }

  function resolveApproval(outcome: keyof typeof OUTCOME_TEXTS) {
    if (!pending) return
    const { action } = pending
    if (outcome === 'approved') approvedAction = action
    clearApproval()
    addNotice(OUTCOME_TEXTS[outcome](action))
  }

  function clearApproval() {
    if (!pending) return
    pending = undefined
    element.hidden = true
    element.replaceChildren()
    onPreviewToggled(false)
    onOpenChanged(false)
  }
}

function renderApproval(
  { action, preview, isDiff, warning }: ChatApprovalRequest,
  answer: (approved: boolean) => void,
  focusPrompt: () => void,
  onPreviewToggled: (visible: boolean) => void,
) {
  const title = `${action}?`
  const pane = renderPreview(preview, isDiff)
  const [showLabel, hideLabel] = isDiff ? ['Review diff ▸', 'Hide diff ▾'] : ['Details ▸', 'Hide details ▾']
  const review = h('button', {
    className: 'chat-approval-review note',
    textContent: showLabel,
    ariaLabel: isDiff ? 'Review the diff' : 'Details',
    ariaExpanded: 'false',
    onclick() {
      pane.hidden = !pane.hidden
      review.textContent = pane.hidden ? showLabel : hideLabel
      review.ariaExpanded = String(!pane.hidden)
      onPreviewToggled(!pane.hidden)
      scrollToFirstChange(pane)
    },
  })
  const approve = toolButton('Approve ⏎', {
    className: 'chat-approval-approve',
    primary: true,
    ariaLabel: 'Approve (Enter)',
    onclick: () => answer(true),
  })
  approve.dataset.passesText = '' // see `onkeydown`
  const deny = toolButton('Deny esc', {
    className: 'chat-approval-deny',
    ariaLabel: 'Deny (Escape)',
    onclick: () => answer(false),
  })

  function onkeydown(event: KeyboardEvent) {
    // The focus may have moved here while the user was about to write the next prompt.
    if (isTyping(event)) return focusPrompt()
    if (event.key !== 'Escape' && (event.key !== 'Enter' || event.shiftKey)) return
    event.preventDefault()
    event.stopPropagation()
    // A held Escape must not deny the next approval, too.
    if (!event.repeat) answer(event.key === 'Enter' && event.target !== deny)
  }

  function isTyping(event: KeyboardEvent) {
    // A space scrolls the preview and presses the other buttons, whereas Approve has Enter.
    return isCharacter(event) && (event.key !== ' ' || event.target === approve)
  }

  return h(
    'div',
    { className: 'chat-approval', role: 'alertdialog', ariaLabel: title, onkeydown },
    h(
      'div',
      { className: 'chat-approval-title' },
      h(
        'span',
        { className: 'chat-approval-title-text', title },
        h('span', { className: 'text-warning' }, '⚠'),
        ` ${title}`,
      ),
      review,
      h('div', { className: 'chat-approval-buttons' }, approve, deny),
    ),
    ...(warning ? [h('div', { className: 'chat-approval-conflict' }, warning)] : []),
    pane,
  )
}

/** A preview can have many thousands of lines, so consecutive ones with the same mark share an element. */
function renderPreview(preview: string, isDiff: boolean) {
  const parts: { className: string; lines: string[] }[] = []
  for (const line of preview.split(/(?<=\n)/)) {
    const className = (isDiff && CHANGE_CLASSES[line.charAt(0)]) || ''
    const part = parts.at(-1)
    if (part?.className === className && part.lines.length < MAX_PART_LINES) part.lines.push(line)
    else parts.push({ className, lines: [line] })
  }
  const elements = parts.map(({ className, lines }) => {
    const element = h('div', { className }, lines.join(''))
    element.style.containIntrinsicBlockSize = `auto ${lines.length}lh`
    return element
  })
  return h('pre', { className: 'chat-approval-preview', hidden: true, tabIndex: 0 }, ...elements)
}

function scrollToFirstChange(pane: HTMLElement) {
  const change = pane.querySelector<HTMLElement>('.chat-diff-added, .chat-diff-removed')
  if (!change) return
  const lineHeight = Number.parseFloat(getComputedStyle(pane).lineHeight)
  pane.scrollTop = change.offsetTop - Math.min(CONTEXT_LINES * lineHeight, pane.clientHeight / 4)
}
