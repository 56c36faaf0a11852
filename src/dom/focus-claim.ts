import { h } from './h'
import { isTextField } from './text-field'

/** The user's request for a view that can't have the focus yet, because it is still loading. */
export interface FocusClaim {
  /**
   * Runs `show`, which shows and focuses the view, and types there what was typed since the request. If the user has
   * gone elsewhere meanwhile, the focus stays there.
   */
  give(show: () => void, type?: (text: string) => void): void
  /** Ends a request whose view can't be shown. Does nothing after `give`. */
  cancel(): void
}

/** By the field that holds the focus for a claim: what had the focus before. */
const openers = new WeakMap<Element, Element | null>()

/**
 * The focus belongs to the user's last action, and never moves for anything that happens in the background. A view that
 * the user asks for and that takes a while therefore claims the focus at once: a hidden field collects what is typed
 * until the view is ready, instead of the document that was open before.
 *
 * Call it in the handler of the key or click, and end every claim with `give` or `cancel`.
 */
export function claimFocus(): FocusClaim {
  const opener = focusedByUser()
  const field = h('textarea', { className: 'focus-claim', ariaLabel: 'Loading', spellcheck: false })
  openers.set(field, opener)
  // The text typed for a view that the user has given up for this one belongs here.
  const earlier = document.activeElement
  if (earlier instanceof HTMLTextAreaElement && openers.has(earlier)) {
    field.value = earlier.value
    earlier.value = ''
  }
  field.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.isComposing) cancel()
    // No text begins with an Enter: an impatient user asks for the view again.
    if (event.key === 'Enter' && field.value === '') event.preventDefault()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  return { give, cancel }

  function give(show: () => void, type = typeIntoFocused) {
    const focused = document.activeElement
    const isElsewhere = focused !== field && focused !== document.body
    show()
    if (document.activeElement === field) returnFocus()
    // Empty if `show` claims the focus for the next step.
    else if (field.value) type(field.value)
    if (isElsewhere && focused instanceof HTMLElement) focused.focus({ preventScroll: true })
    field.remove()
  }

  function cancel() {
    if (document.activeElement === field) returnFocus()
    field.remove()
  }

  function returnFocus() {
    if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  }
}

/** Whether an element collects, or has collected, what is typed for a view that is loading. */
export const isFocusClaim = (element: Element) => element.matches('.focus-claim')

/** Set while a dialog is being loaded. */
let dialogClaim: FocusClaim | undefined

/** Runs `open`, which shows a dialog as soon as it has loaded what that needs. Call it in the handler of the key or click. */
export async function claimForDialog(open: () => Promise<unknown>): Promise<void> {
  const claim = claimFocus()
  dialogClaim = claim
  try {
    await open()
  } finally {
    claim.cancel()
    if (dialogClaim === claim) dialogClaim = undefined
  }
}

/** Focuses a control of a dialog that has just been opened, for which the user may have typed already. */
export function focusInDialog(control: HTMLElement): void {
  const claim = dialogClaim
  dialogClaim = undefined
  if (!claim) {
    control.focus()
    return
  }
  const dialog = control.closest<HTMLElement>('[role="dialog"]')
  // The caller has yet to set up the dialog, and may focus another of its controls.
  queueMicrotask(() => {
    claim.give(() => dialog?.contains(document.activeElement) || control.focus())
    // If the user has gone elsewhere meanwhile, what is typed next must neither fill the dialog nor change what it covers.
    if (!document.activeElement?.closest('[role="dialog"]')) dialog?.focus({ preventScroll: true })
  })
}

/** Returns the focused element, or what had the focus before a claim that is still open. */
export function focusedByUser(): Element | null {
  const focused = document.activeElement
  return (focused && openers.get(focused)) ?? focused
}

/** Types as the keyboard would, so that Enter sends a prompt or runs a command. */
function typeIntoFocused(text: string) {
  // A list would search for the text, and open what it finds.
  if (!isTextField(document.activeElement)) return
  for (const part of text.split(/(\n)/)) {
    if (part === '') continue
    if (part === '\n' && !pressEnter()) continue
    document.execCommand('insertText', false, part)
  }
}

/** Returns false if the focused view has handled the key itself. */
function pressEnter() {
  const target = document.activeElement
  const key = { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true, cancelable: true }
  const isUnhandled = target?.dispatchEvent(new KeyboardEvent('keydown', key)) ?? false
  target?.dispatchEvent(new KeyboardEvent('keyup', key))
  return isUnhandled
}
