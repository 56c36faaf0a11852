import './dialog-frame.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { focusedByUser, focusInDialog } from '../dom/focus-claim'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { hasTypedSince } from '../dom/typing'
import { showToast } from '../toast/toast'
import { iconButton } from './buttons'
import { isMenuOpen } from './context-menu'
import { tabStops } from './fields'
import { closeIcon } from './icon'
import { createStatusLine, type StatusLine } from './status-line'

type DialogPart = 'overlay' | 'box' | 'header' | 'title' | 'closeButton' | 'body' | 'status' | 'footer'

export interface FrameOptions {
  /**
   * The id of the overlay. An open dialog with the same id is closed first, without `canClose`. If the user has entered
   * something there, the new dialog waits until that one is closed.
   */
  id: string
  title: string
  /** Stacked in the scrolling body. */
  content: HTMLElement[]
  /** The footer's `formButton`s: the main action first, then Cancel. */
  buttons?: HTMLElement[]
  /** Adds a "×" to the header. */
  hasCloseButton?: boolean
  /** The shortcut that closes the dialog again. The workbench's other shortcuts are disabled in dialogs. */
  toggleKeys?: string
  /** Enter in an input or drop-down clicks the footer's visible primary button. */
  submitOnEnter?: boolean
  /** Default true. */
  hasStatusLine?: boolean
  /** Defaults to the first Tab stop of the body, else of the footer. */
  initialFocus?: HTMLElement
  ids?: Partial<Record<Exclude<DialogPart, 'overlay'>, string>>
  /** Added to the dialog's own classes. Set `--dialog-width` on the box for another width than 460 px. */
  classes?: Partial<Record<DialogPart, string>>
  /**
   * Asked by `requestClose`, the "×", Escape and a click on the backdrop; false keeps the dialog open. Receives whether
   * closing would lose entries.
   */
  canClose: (hasUnsentEntries: boolean) => boolean | Promise<boolean>
  /**
   * Whether the user has entered something. By default, anything that was typed or ticked counts, except in search fields,
   * and in filters, which have `data-filter`.
   */
  hasEntries?: () => boolean
  /** Whether the dialog is doing work that Escape must not hide. `whileBusy` is included anyway. */
  isBusy?: () => boolean
  /** Whether `onClose` cancels what `whileBusy` runs. Otherwise the Cancel button is named "Close" meanwhile. */
  cancelsWork?: boolean
  /** Closes the dialog, without `canClose`. If it is already aborted, the dialog closes at once. */
  signal?: AbortSignal
  /** Runs once, however the dialog was closed. */
  onClose?: () => void
}

export interface Dialog {
  readonly parts: Record<DialogPart, HTMLElement>
  readonly status: StatusLine
  isOpen(): boolean
  /** Whether the user has closed the dialog and typed elsewhere since. Its result must then stay in the background. */
  hasUserMovedOn(): boolean
  close(): void
  /** Closes unless `canClose` refuses. Cancel buttons call this. */
  requestClose(): void
  /** Replaces the given parts, for the next step or a result page, and moves the focus to the first Tab stop. */
  showPage(page: Partial<Pick<FrameOptions, 'title' | 'content' | 'buttons' | 'initialFocus'>>): void
  /**
   * Shows `text` in the status line and disables `button` until `work` settles; returns or throws what `work` does.
   * The text is then removed, unless `work` has replaced it.
   */
  whileBusy<T>(button: HTMLButtonElement, text: string, work: () => Promise<T>): Promise<T>
  /**
   * Shows an error in the status line and focuses the control that it is about; editing that removes the error. If the
   * user has closed the dialog while waiting, it is shown as a toast.
   */
  showFailure(text: string, invalidControl?: HTMLElement): void
}

/** The controls whose state isn't worth a question. */
const NO_ENTRY = 'select, [type="radio"], [type="search"], [data-filter]'

interface OpenDialog {
  id: string
  dialog: Dialog
  hasUnsentEntries(): boolean
  /** Set while the dialog waits for another one with its id. */
  show?: () => void
}

/** From bottom to top. */
const openDialogs: OpenDialog[] = []

/**
 * Shows a dialog above the workbench and above the dialogs that are already open. Escape and a click on the backdrop close
 * it unless it is busy. The page behind it is covered but not inert, and the dialog does not take back a focus that has
 * moved elsewhere. Use `openModalDialog`, which asks before it discards entries.
 */
export function openDialogFrame(options: FrameOptions): Dialog {
  const { id } = options
  const sameId = openDialogs.filter((other) => other.id === id)
  const hasToWait = sameId.some((other) => other.hasUnsentEntries())
  for (const other of sameId) if (!other.hasUnsentEntries()) other.dialog.close()
  let opener = focusedByUser()
  const status = createStatusLine()
  const parts = buildParts(options, status.element)
  const { overlay, box, body, footer } = parts
  const dialog: Dialog = {
    parts,
    status,
    isOpen,
    hasUserMovedOn,
    close,
    requestClose,
    showPage,
    whileBusy,
    showFailure,
  }
  let isAskingToClose = false
  let hasEntries = false
  let runningWork = 0
  let closedAt = Number.POSITIVE_INFINITY
  const entry: OpenDialog = { id, dialog, hasUnsentEntries, ...(hasToWait && { show: showAfterOther }) }

  parts.closeButton.onclick = requestClose
  overlay.addEventListener('mousedown', (event) => {
    if (event.target !== overlay) return
    // The press would otherwise move the focus to <body>.
    event.preventDefault()
    if (event.button === 0 && !isBusy()) requestClose()
  })
  overlay.addEventListener('pointerdown', (event) => {
    // A press on a disabled button would take the focus from the field that the user goes on typing in. Such a button gets
    // no "mousedown".
    if (event.target instanceof Element && event.target.closest('button:disabled')) event.preventDefault()
  })
  overlay.addEventListener('input', ({ target }) => {
    if (target instanceof Element && !target.matches(NO_ENTRY)) hasEntries = true
  })
  overlay.addEventListener('keydown', (event) => {
    if (event.key === 'Tab') wrapFocus(event, box)
    else if (event.key === 'Enter' && options.submitOnEnter) submit(event, footer)
  })
  const removeEscapeListener = listen(window, 'keydown', handleEscape, true)

  if (!hasToWait) document.body.append(overlay)
  openDialogs.push(entry)
  showPage(options)
  options.signal?.addEventListener('abort', close)
  if (options.signal?.aborted) close()
  return dialog

  function isOpen() {
    return openDialogs.includes(entry)
  }

  function hasUserMovedOn() {
    return hasTypedSince(closedAt)
  }

  function showAfterOther() {
    entry.show = undefined
    opener = document.activeElement
    document.body.append(overlay)
    openDialogs.push(...openDialogs.splice(openDialogs.indexOf(entry), 1))
    ;(options.initialFocus ?? firstControl()).focus()
  }

  function firstControl() {
    return tabStops(body)[0] ?? tabStops(footer)[0] ?? box
  }

  function showPage({ title, content, buttons, initialFocus }: Parameters<Dialog['showPage']>[0]) {
    if (title !== undefined) parts.title.textContent = box.ariaLabel = title
    if (content) body.replaceChildren(...content)
    if (buttons) footer.replaceChildren(...buttons)
    // A result page has nothing to lose.
    if (!body.querySelector('input, select, textarea')) hasEntries = false
    if (topmostDialog() === dialog) focusInDialog(initialFocus ?? firstControl())
  }

  function handleEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape' || event.isComposing) return
    if (topmostDialog() !== dialog || isMenuOpen()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    // A held key must not close one dialog after another.
    if (!event.repeat && !isBusy()) requestClose()
  }

  function isBusy() {
    return runningWork > 0 || options.isBusy?.() === true
  }

  function requestClose() {
    if (isOpen() && !isAskingToClose) closeIfAllowed().catch(reportUnexpected)
  }

  async function closeIfAllowed() {
    const answer = options.canClose(hasUnsentEntries())
    // Without a question, the next key is already meant for what is behind the dialog.
    if (answer === true) return close()
    isAskingToClose = true
    try {
      if (await answer) close()
    } finally {
      isAskingToClose = false
    }
  }

  /** What is being sent is no longer lost. */
  function hasUnsentEntries() {
    return (options.hasEntries?.() ?? hasEntries) && !isBusy()
  }

  function close() {
    if (!isOpen()) return
    openDialogs.splice(openDialogs.indexOf(entry), 1)
    closedAt = performance.now()
    removeEscapeListener()
    options.signal?.removeEventListener('abort', close)
    // Disabling or removing the focused control leaves the focus on <body>.
    const hadFocus = overlay.contains(document.activeElement) || document.activeElement === document.body
    overlay.remove()
    if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    if (document.activeElement === document.body) topmostDialog()?.parts.box.focus()
    options.onClose?.()
    if (!openDialogs.some((other) => other.id === id && !other.show))
      openDialogs.find((other) => other.id === id)?.show?.()
  }

  function showFailure(text: string, invalidControl?: HTMLElement) {
    if (!isOpen()) return showToast(text, 'error')
    status.showError(text, invalidControl)
    invalidControl?.focus()
    const removeError = () => status.element.textContent === text && status.clear()
    invalidControl?.addEventListener('input', removeError, { once: true })
  }

  async function whileBusy<T>(button: HTMLButtonElement, text: string, work: () => Promise<T>) {
    // A disabled button would drop the focus out of the dialog.
    const hadFocus = document.activeElement === button
    if (hadFocus) box.focus()
    button.disabled = true
    const cancel = [...footer.children].find(({ textContent }) => textContent === 'Cancel')
    if (cancel && !options.cancelsWork) cancel.textContent = 'Close'
    status.show(text)
    runningWork++
    try {
      return await work()
    } finally {
      runningWork--
      button.disabled = false
      if (cancel) cancel.textContent = 'Cancel'
      if (status.element.textContent === text) status.clear()
      if (hadFocus && document.activeElement === box) button.focus()
    }
  }
}

export function isDialogOpen(): boolean {
  return topmostDialog() !== undefined
}

function topmostDialog(): Dialog | undefined {
  return openDialogs.findLast(({ dialog }) => dialog.parts.overlay.isConnected)?.dialog
}

function buildParts(options: FrameOptions, status: HTMLElement): Record<DialogPart, HTMLElement> {
  const title = h('h2', { className: 'dialog-title' })
  const closeButton = iconButton(closeIcon, 'Close (Escape)', { className: 'dialog-close' })
  const header = h('div', { className: 'dialog-head' }, title)
  const body = h('div', { className: 'dialog-body' })
  const footer = h('div', { className: 'dialog-buttons' })
  const box = h(
    'div',
    { className: 'dialog raised', role: 'dialog', ariaModal: 'true', tabIndex: -1 },
    header,
    body,
    footer,
  )
  const overlay = h('div', { id: options.id, className: 'dialog-backdrop' }, box)
  if (options.toggleKeys) overlay.dataset.toggleKeys = options.toggleKeys
  if (options.hasCloseButton) header.append(closeButton)
  if (options.hasStatusLine ?? true) body.after(status)

  const parts = { overlay, box, header, title, closeButton, body, status, footer }
  const ids: Record<string, string | undefined> = options.ids ?? {}
  const classes: Record<string, string | undefined> = options.classes ?? {}
  for (const [name, part] of Object.entries(parts)) {
    if (ids[name]) part.id = ids[name]
    if (classes[name]) part.className += ` ${classes[name]}`
  }
  return parts
}

/** Makes Tab cycle within the dialog instead of moving to the workbench behind it. */
function wrapFocus(event: KeyboardEvent, box: HTMLElement) {
  const stops = tabStops(box)
  const [first, last] = [stops[0], stops.at(-1)]
  const focused = document.activeElement
  const isLeaving = event.shiftKey ? focused === first || focused === box : focused === last
  if (!isLeaving && stops.length > 0) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next?.focus()
  // As after any other Tab, typing replaces the text.
  if (next instanceof HTMLInputElement) next.select()
}

function submit(event: KeyboardEvent, footer: HTMLElement) {
  const isInField = event.target instanceof HTMLInputElement || event.target instanceof HTMLSelectElement
  if (!isInField || event.defaultPrevented || event.isComposing) return
  // The key must not reach the element that receives the focus when the dialog closes.
  event.preventDefault()
  event.stopPropagation()
  if (!event.repeat)
    tabStops(footer)
      .find((button) => button.matches('.primary'))
      ?.click()
}
