import './zen-mode.css'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import type { KeyChords } from './key-chords'
import { pageKeys } from './shortcut-table'

export const isZenMode = (): boolean => appElement()?.classList.contains('zen-mode') ?? false

/** Zen mode hides everything except the editors and the right side bar. */
export function toggleZenMode(): void {
  const app = appElement()
  if (app) dispatch('xpp:zen-mode', { active: app.classList.toggle('zen-mode') })
}

export function installZenModeKeys(keyChords: KeyChords): void {
  keyChords.on(pageKeys.zenMode, toggleZenMode)
  // Listen in the bubble phase, so that dialogs, lists and the editor's pop-ups can consume Escape first.
  listen(window, 'keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || !isZenMode()) return
    event.preventDefault()
    toggleZenMode()
  })
}

const appElement = () => document.getElementById('app')
