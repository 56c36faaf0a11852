import { send } from './host-line'

/** Without this a browser would leave the workbench for a link or a dropped file, and offer its own menu. */
export function keepOwnPage(): void {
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

/** Asks before the page goes. The shell answers the browser's question, so the user never sees it. */
export function guardPage(on: boolean): void {
  if (on) window.addEventListener('beforeunload', ask)
  else window.removeEventListener('beforeunload', ask)
}

const ask = (event: Event) => event.preventDefault()
