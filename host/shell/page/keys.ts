import { matchesChord } from '@tarn-forge/common/chord'
import type { MenuKey } from '../overlay-messages'
import { isLayerOpen, redirectKeyToLayer } from './layer'
import { send } from './shell-connection'

/** The elements that need Escape's default action, which closes or clears them. */
const USES_ESCAPE = 'dialog[open], :popover-open, input[type="search"]:focus'

/** The accelerators of the menu; null in a window without a menu. */
let menuKeys: MenuKey[] | null = null

export function setMenuKeys(keys: MenuKey[]): void {
  menuKeys = keys
}

export function watchKeys(): void {
  // Pressing and releasing Alt opens the menu, unless it was used as a modifier.
  let isAltAlone = false

  const beforePage = (event: KeyboardEvent) => {
    if (isLayerOpen()) {
      // The layer needs Escape's default action to close.
      if (event.key !== 'Escape' && isBrowserCommand(event)) event.preventDefault()
      return redirectKeyToLayer(event)
    }
    if (event.type === 'keydown') isAltAlone = event.key === 'Alt' && !event.ctrlKey && !event.shiftKey
    // Listeners run in registration order, so registering again makes this one run after the page's.
    window.removeEventListener(event.type as 'keydown', afterPage)
    window.addEventListener(event.type as 'keydown', afterPage)
  }
  const afterPage = (event: KeyboardEvent) => {
    if (event.defaultPrevented || !event.isTrusted || event.isComposing) return
    if (event.type === 'keydown') runAccelerator(event)
    else if (event.key === 'Alt' && isAltAlone && menuKeys) {
      event.preventDefault()
      send({ kind: 'menu-requested' })
    }
  }
  window.addEventListener('keydown', beforePage, true)
  window.addEventListener('keyup', beforePage, true)
  window.addEventListener('keypress', (event) => isLayerOpen() && event.stopImmediatePropagation(), true)
  for (const type of ['pointerdown', 'wheel', 'blur']) {
    window.addEventListener(type, () => (isAltAlone = false), { capture: true, passive: true })
  }
}

function runAccelerator(event: KeyboardEvent) {
  const found = menuKeys?.find(({ chord }) => matchesChord(event, chord))
  if (found) send({ kind: 'row-chosen', row: found.row })
  if (found || isBrowserCommand(event)) event.preventDefault()
}

/** Returns true for keys with which a browser would print, search, reload, stop loading, open windows or navigate. */
function isBrowserCommand({ key, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): boolean {
  // Alt+F4 (close the window) and Shift+F10 (context menu) keep their default action.
  if (/^F\d+$/.test(key)) return !altKey && !(shiftKey && key === 'F10')
  if (key.startsWith('Browser')) return true
  if (altKey && !ctrlKey) return ['ArrowLeft', 'ArrowRight', 'Home'].includes(key)
  if (metaKey) return !/^[acvxzqhm]$/i.test(key) && key.length === 1
  if (ctrlKey)
    return key.length === 1 ? !/^[acvxyz]$/i.test(key) : ['Tab', 'PageUp', 'PageDown'].includes(key)
  return key === 'Escape' && (shiftKey || !document.querySelector(USES_ESCAPE))
}
