import './zen-mode.css'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import { isMenuOpen } from '../widgets/context-menu'
import type { KeyChords } from './key-chords'
import { pageKeys } from './shortcut-table'

/** What closes on Escape before zen mode does: dialogs, quick open, and the code editor's own pop-ups. */
const OVERLAYS = [
  '.dialog-backdrop',
  '.quick-open-overlay',
  '.tab-switcher',
  '.suggest-widget.visible',
  '.parameter-hints-widget.visible',
  '.find-widget.visible',
  '.rename-box',
].join()

export const isZenMode = (): boolean => appElement()?.classList.contains('zen-mode') ?? false

/** Leaves nothing but the editors and the right side bar. */
export function toggleZenMode(): void {
  const app = appElement()
  if (app) dispatch('xpp:zen-mode', { active: app.classList.toggle('zen-mode') })
}

export function installZenModeKeys(keyChords: KeyChords): void {
  keyChords.on(pageKeys.zenMode, toggleZenMode)
  listen(
    window,
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !isZenMode()) return
      if (isMenuOpen() || document.querySelector(OVERLAYS)) return
      event.preventDefault()
      toggleZenMode()
    },
    true,
  )
}

const appElement = () => document.getElementById('app')
