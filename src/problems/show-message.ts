import { createCleanup } from '@tarn-forge/common/cleanup'
import type * as Monaco from 'monaco-editor/editor.js'
import { listen } from '../dom/listen'

/**
 * Shows the message of the problem at the cursor until the user's next action. Scrolling hides it, and the editor scrolls
 * by itself after a file has opened: to the cursor, and when lenses appear above it.
 */
export function showMessageAtCursor(editor: Monaco.editor.ICodeEditor): void {
  const show = () => editor.trigger('problems', 'editor.action.showHover', { focus: 'noAutoFocus' })
  const cleanup = createCleanup()
  const scrolling = editor.onDidScrollChange(show)
  cleanup.add(() => scrolling.dispose())
  for (const action of ['keydown', 'pointerdown', 'wheel'] as const) {
    cleanup.add(listen(window, action, cleanup.dispose, { capture: true, passive: true }))
  }
  show()
}
