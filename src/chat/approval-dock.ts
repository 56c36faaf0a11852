import './approval-dock.css'
import type { ChatApprovalRequest } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'

const OUTCOME_TEXTS = {
  approved: (action: string) => `✓ ${action} — approved`,
  denied: (action: string) => `✗ ${action} — denied`,
  expired: (action: string) => `✗ ${action} — approval expired (denied)`,
}
const CHANGE_CLASSES: Record<string, string> = { '+': 'chat-diff-added', '-': 'chat-diff-removed' }
/** Unchanged lines that are shown above the first change when the preview opens, if there is room. */
const CONTEXT_LINES = 3
const UNSAVED_EDITS =
  'This file has unsaved edits. Save or revert them first: after an approval, only one of the two versions can be kept.'

interface ApprovalDockOptions {
  addNotice(text: string): void
  /** Called after the user has answered from within the dock. */
  onAnswered(): void
  onPreviewToggled(visible: boolean): void
  onOpenChanged(isOpen: boolean): void
}

/** Shows one pending approval at a time. */
export function createApprovalDock({
  addNotice,
  onAnswered,
  onPreviewToggled,
  onOpenChanged,
}: ApprovalDockOptions) {
  const element = h('div', { className: 'chat-approval-dock', hidden: true })
  let pending: ChatApprovalRequest | undefined

  return {
    element,
    clearApproval,
    isOpen: () => pending !== undefined,
    expire: () => resolveApproval('expired'),
    /** For an answer that was given in another window. */
    showAnswer(approvalId: string, approved: boolean) {
      if (pending?.approvalId === approvalId) resolveApproval(approved ? 'approved' : 'denied')
    },
    focus: () => element.querySelector<HTMLElement>('.chat-approval-approve')?.focus(),
    showApproval(request: ChatApprovalRequest) {
      resolveApproval('expired')
      pending = request
      element.replaceChildren(renderApproval(request, answer, onPreviewToggled))
      element.hidden = false
      onOpenChanged(true)
    },
  }

  function answer(approved: boolean) {
    if (!pending) return
    void bridge.chat.respond(pending.approvalId, approved)
    resolveApproval(approved ? 'approved' : 'denied')
    onAnswered()
  }

  function resolveApproval(outcome: keyof typeof OUTCOME_TEXTS) {
    if (!pending) return
    const { action } = pending
    clearApproval()
    addNotice(OUTCOME_TEXTS[outcome](action))
  }

  function clearApproval() {
    pending = undefined
    element.hidden = true
    element.replaceChildren()
    onPreviewToggled(false)
    onOpenChanged(false)
  }
}

function renderApproval(
  { action, preview, isDiff, hasUnsavedEdits }: ChatApprovalRequest,
  answer: (approved: boolean) => void,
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
  const deny = toolButton('Deny esc', {
    className: 'chat-approval-deny',
    ariaLabel: 'Deny (Escape)',
    onclick: () => answer(false),
  })

  function onkeydown(event: KeyboardEvent) {
    if (event.key !== 'Escape' && (event.key !== 'Enter' || event.shiftKey)) return
    event.preventDefault()
    event.stopPropagation()
    // A key that is still held from the prompt or the previous approval must not answer this one.
    if (!event.repeat) answer(event.key === 'Enter' && event.target !== deny)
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
    ...(hasUnsavedEdits ? [h('div', { className: 'chat-approval-conflict' }, UNSAVED_EDITS)] : []),
    pane,
  )
}

function renderPreview(preview: string, isDiff: boolean) {
  const rows = preview
    .split(/(?<=\n)/)
    .map((line) => h('div', { className: (isDiff && CHANGE_CLASSES[line.charAt(0)]) || '' }, line))
  return h('pre', { className: 'chat-approval-preview', hidden: true, tabIndex: 0 }, ...rows)
}

function scrollToFirstChange(pane: HTMLElement) {
  const change = pane.querySelector<HTMLElement>('.chat-diff-added, .chat-diff-removed')
  if (!change) return
  const lineHeight = Number.parseFloat(getComputedStyle(pane).lineHeight)
  pane.scrollTop = change.offsetTop - Math.min(CONTEXT_LINES * lineHeight, pane.clientHeight / 4)
}
