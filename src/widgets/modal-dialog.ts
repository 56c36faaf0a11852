import './modal-dialog.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { isMenuOpen } from './context-menu'

const openDialogs = new Map<string, () => void>()

/**
 * Shows `content` in a dialog above the workbench and answers its close function. A dialog of the same id
 * is closed first. `onClose` runs after every way of closing.
 */
export function openModalDialog(
  id: string,
  title: string,
  content: HTMLElement,
  onClose?: () => void,
): () => void {
  openDialogs.get(id)?.()
  const opener = document.activeElement
  const closeButton = h('button', {
    type: 'button',
    className: 'dialog-close icon-button',
    textContent: '×',
    title: 'Close (Escape)',
    onclick: () => close(),
  })
  const box = h(
    'div',
    { className: 'dialog raised', role: 'dialog', ariaModal: 'true', ariaLabel: title, tabIndex: -1 },
    h('div', { className: 'dialog-head' }, h('h2', { className: 'dialog-title' }, title), closeButton),
    h('div', { className: 'dialog-body' }, content),
  )
  const backdrop = h('div', { id, className: 'dialog-backdrop' }, box)
  backdrop.addEventListener('mousedown', (event) => {
    if (event.target !== backdrop) return
    // Else the press itself would take the focus away from where closing puts it back.
    event.preventDefault()
    close()
  })
  backdrop.addEventListener('keydown', (event) => keepFocusInside(event, box))

  const cleanup = createCleanup()
  cleanup.add(
    listen(
      window,
      'keydown',
      (event) => {
        const isTopmost = [...openDialogs.values()].at(-1) === close
        if (event.key !== 'Escape' || !isTopmost || isMenuOpen()) return
        event.preventDefault()
        event.stopPropagation()
        close()
      },
      true,
    ),
  )
  function close() {
    if (openDialogs.get(id) !== close) return
    openDialogs.delete(id)
    cleanup.dispose()
    const hadFocus = backdrop.contains(document.activeElement)
    backdrop.remove()
    if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    onClose?.()
  }

  document.body.append(backdrop)
  openDialogs.set(id, close)
  box.focus()
  return close
}

/** Tab walks round inside the dialog instead of into the workbench behind it. */
function keepFocusInside(event: KeyboardEvent, box: HTMLElement) {
  if (event.key !== 'Tab') return
  const stops = [
    ...box.querySelectorAll<HTMLElement>('button, input, select, textarea, a[href], [tabindex]'),
  ].filter((element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility())
  const [first, last] = [stops[0], stops.at(-1)]
  const edge = event.shiftKey ? first : last
  if (document.activeElement !== edge && !(event.shiftKey && document.activeElement === box)) return
  event.preventDefault()
  ;(event.shiftKey ? last : first)?.focus()
}
