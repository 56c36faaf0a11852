import { send } from './shell-connection'

/** The mouse buttons Back and Forward have this number and the next one. */
const BACK_BUTTON = 3

/** Stops the browser from navigating to links, dropped files or in its history, and from showing its own context menu. */
export function overrideBrowserDefaults(): void {
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'auxclick'] as const) {
    const ignoreNavigation = (event: MouseEvent) => {
      if (event.button < BACK_BUTTON) return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    window.addEventListener(type, ignoreNavigation, true)
  }

  window.addEventListener('click', (event) => {
    const [target] = event.composedPath()
    const link = target instanceof Element ? target.closest('a') : null
    if (
      event.defaultPrevented ||
      !link ||
      !/^https?:$/.test(link.protocol) ||
      link.origin === location.origin
    )
      return
    event.preventDefault()
    send({ kind: 'link-followed', address: link.href })
  })

  for (const type of ['dragover', 'drop'] as const) {
    window.addEventListener(type, (event) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'none'
    })
  }

  window.addEventListener('contextmenu', (event) => {
    const [target] = event.composedPath()
    const isText = target instanceof Element && target.matches('input, textarea, [contenteditable] *')
    if (!isText && getSelection()?.isCollapsed !== false) event.preventDefault()
  })
}

/** Makes the browser raise its `beforeunload` dialog, which the shell intercepts before the user sees it. */
export function setUnloadGuard(on: boolean): void {
  if (on) window.addEventListener('beforeunload', preventUnload)
  else window.removeEventListener('beforeunload', preventUnload)
}

const preventUnload = (event: Event) => event.preventDefault()
