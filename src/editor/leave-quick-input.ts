import type { CodeEditor } from './editor-types'

/**
 * Gives the keys to the text as soon as it has the focus. Monaco uses a timer to notice that its own input boxes, such
 * as "Go to Line", have lost it. On a busy page, the next keys come before the timer, and Enter would do nothing.
 */
export function leaveQuickInputAtOnce(editor: CodeEditor): void {
  // Hides the value of the page's key of this name while it is set.
  const inQuickInput = editor.createContextKey<boolean | undefined>('inQuickInput', undefined)
  editor.onDidFocusEditorText(() => inQuickInput.set(false))
  editor.onDidBlurEditorText(() => inQuickInput.reset())
}
