import { matchesChord } from '@tarn-forge/common/chord'
import { listen } from '../dom/listen'
import { shortcutTable, unlistedKeys } from './shortcut-table'

/** Shortcuts that act on the focused field or on the window, not on the workbench behind a dialog. */
const AVAILABLE_IN_DIALOGS = new Set([
  'edit.undo',
  'edit.redo',
  'edit.cut',
  'edit.copy',
  'edit.paste',
  'view.exitZenMode',
  'view.toggleDevTools',
  'view.resetZoom',
  'view.zoomIn',
  'view.zoomOut',
])

/**
 * Ignores the workbench's shortcuts while the focus is in a dialog, except those in its `data-toggle-keys`. Call this
 * before any other code listens for keys on the window, since listeners run in registration order.
 */
export function disableShortcutsInDialogs(): void {
  const disabledKeys = [
    ...Object.values(unlistedKeys),
    ...shortcutTable.filter(({ id }) => !AVAILABLE_IN_DIALOGS.has(id)).map(({ keys }) => keys.split(' ')[0]!),
  ]
  /** How many keys of the dialog's own chord have been pressed. */
  let pressedKeys = 0

  listen(
    window,
    'keydown',
    (event) => {
      const dialog = event.target instanceof Element && event.target.closest<HTMLElement>('.dialog-backdrop')
      if (!dialog || ['Control', 'Meta', 'Shift'].includes(event.key)) return
      const toggleKeys = dialog.dataset.toggleKeys?.split(' ') ?? []
      const isToggleKey = toggleKeys[pressedKeys] && matchesChord(event, toggleKeys[pressedKeys]!)
      pressedKeys = isToggleKey ? (pressedKeys + 1) % toggleKeys.length : 0
      if (isToggleKey || !disabledKeys.some((keys) => matchesChord(event, keys))) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    true,
  )
}
