import { matchesChord } from '@tarn-forge/common/chord'
import { MENU_KEY_EVENT } from '@tarn-forge/common/menus'
import { isTextField } from '../../../src/dom/text-field'
import { isBrowserCommand } from './browser-keys'
import { isLayerOpen, redirectKeyToLayer } from './layer'
import { send } from './shell-connection'

const CLIPBOARD_KEYS = ['Ctrl+X', 'Ctrl+C', 'Ctrl+V']
const ZOOM_KEYS = ['Ctrl+=', 'Ctrl++', 'Ctrl+-', 'Ctrl+0']

/** The accelerators of the menu; null in a window without a menu. */
let menuKeys: string[] | null = null

export function setMenuKeys(keys: string[]): void {
  menuKeys = keys
}

export function watchKeys(): void {
  // Pressing and releasing Alt opens the menu, unless it was used as a modifier.
  let isAltAlone = false

  const beforePage = (event: KeyboardEvent) => {
    if (isLayerOpen()) {
      // The layer needs Escape's default action to close.
      if (isBrowserCommand(event, true)) event.preventDefault()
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

/** Only the browser itself can zoom the pages of an isolated web app. */
const isNativeZoom = (event: KeyboardEvent) =>
  location.protocol === 'isolated-app:' && ZOOM_KEYS.some((chord) => matchesChord(event, chord))

/**
 * Text fields and the code editor cut, copy and paste by themselves. While the host is busy, the keys pressed after
 * these would overtake the menu's rows.
 */
const isNativeClipboard = (event: KeyboardEvent) =>
  (isTextField(document.activeElement) || document.activeElement?.closest('.monaco-editor')) &&
  CLIPBOARD_KEYS.some((chord) => matchesChord(event, chord))

/** The page runs its rows at once. What is typed next would overtake a message to the host and back. */
const isRunByPage = (chord: string) =>
  !window.dispatchEvent(new CustomEvent(MENU_KEY_EVENT, { detail: chord, cancelable: true }))

function runAccelerator(event: KeyboardEvent) {
  if (isNativeZoom(event) || isNativeClipboard(event)) return
  const chord = menuKeys?.find((chord) => matchesChord(event, chord))
  if (chord && !isRunByPage(chord)) send({ kind: 'accelerator-pressed', chord })
  if (chord || isBrowserCommand(event)) event.preventDefault()
}
