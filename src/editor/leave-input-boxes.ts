import type { CodeEditor } from './editor-types'

/**
 * Gives the keys to the text as soon as it has the focus. Monaco uses a timer to notice that its own input boxes, such
 * as "Go to Line", have lost it. On a busy page, the next keys come before the timer. Enter would do nothing, or select
 * the next match of Find, which is then overwritten.
 */
export function leaveInputBoxesAtOnce(editor: CodeEditor): void {
  // Hides the value of the page's key of this name while it is set.
  const inQuickInput = editor.createContextKey<boolean | undefined>('inQuickInput', undefined)
  const inFindBox = editor.createContextKey<boolean>('findInputFocussed', false)
  editor.onDidFocusEditorText(() => {
    inQuickInput.set(false)
    inFindBox.set(false)
  })
  editor.onDidBlurEditorText(() => inQuickInput.reset())
  // The timer doesn't notice a box that gets the focus back before it runs.
  editor.getContainerDomNode().addEventListener('focusin', ({ target }) => {
    if ((target as Element).matches('.find-part textarea')) inFindBox.set(true)
  })
}
