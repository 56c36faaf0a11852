import { h } from '../../../src/dom/h'
import controlStyles from '../../../src/styles/controls.css?raw'
import tokens from '../../../src/styles/tokens.css?raw'
import menuStyles from '../../../src/widgets/context-menu.css?raw'
import styles from './layer.css?raw'

// A closed shadow root, so that page code can neither read the shell's dialogs nor press their buttons.
const host = h('div')
export const layerRoot = host.attachShadow({ mode: 'closed' })
const sheet = new CSSStyleSheet()
sheet.replaceSync([tokens.replace(':root', ':host'), controlStyles, menuStyles, styles].join('\n'))
layerRoot.adoptedStyleSheets = [sheet]

/** Shows an element in a modal layer above the page. Returns a function that closes it. */
export function openLayer(label: string, content: HTMLElement, dismiss: () => void): () => void {
  const layer = h('dialog', { ariaLabel: label }, content)
  layer.dataset.theme = document.documentElement.dataset.theme === 'light' ? 'light' : 'dark'
  layer.addEventListener('cancel', (event) => {
    event.preventDefault()
    dismiss()
  })
  // A click on a text or beside the box focuses the dialog itself, where Enter and the arrow keys do nothing.
  layer.addEventListener('focus', ({ relatedTarget }) => {
    if (relatedTarget instanceof HTMLElement && layer.contains(relatedTarget)) relatedTarget.focus()
  })
  // The browser force-closes a dialog when Escape is pressed repeatedly.
  layer.addEventListener('close', dismiss)

  // The page dims the browser's window buttons, too.
  if (content.matches('.box')) host.dataset.dimsWindow = ''
  if (!host.isConnected) document.documentElement.append(host)
  layerRoot.append(layer)
  layer.showModal()
  return () => {
    layer.removeEventListener('close', dismiss)
    layer.close()
    layer.remove()
    if (layerRoot.childElementCount > 0) return
    host.remove()
    delete host.dataset.dimsWindow
  }
}

export const isLayerOpen = () => host.isConnected

/**
 * Hides a key event from the page and dispatches a copy inside the layer. The original can't be used because it would
 * pass through the page's capturing listeners.
 */
export function redirectKeyToLayer(event: KeyboardEvent): void {
  event.stopImmediatePropagation()
  if (!event.isTrusted) return
  const fields = Object.fromEntries(KEY_FIELDS.map((field) => [field, event[field]]))
  const copy = new KeyboardEvent(event.type, { ...fields, bubbles: true, cancelable: true })
  if (!(layerRoot.activeElement ?? layerRoot.lastElementChild)?.dispatchEvent(copy)) event.preventDefault()
}

const KEY_FIELDS = [
  'key',
  'code',
  'ctrlKey',
  'shiftKey',
  'altKey',
  'metaKey',
  'repeat',
  'isComposing',
] as const
