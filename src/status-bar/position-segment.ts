import type { CodeEditor } from '../editor/editor-types'
import { createSubscriptions } from '../editor/subscriptions'
import { createStatusSegment } from './status-segment'

/** Shows the cursor position and selection length of the tracked editor. Hidden until one is tracked. */
export function createPositionSegment() {
  const element = createStatusSegment('status-position', 'Cursor position')
  element.hidden = true
  const replaceSubscriptions = createSubscriptions()

  return {
    element,

    track(editor: CodeEditor) {
      const show = () => {
        element.textContent = positionText(editor)
      }
      // The selection event also fires on plain cursor moves.
      replaceSubscriptions(editor.onDidChangeCursorSelection(show), editor.onDidChangeModel(show))
      element.hidden = false
      show()
    },
  }
}

function positionText(editor: CodeEditor): string {
  const position = editor.getPosition()
  const selection = editor.getSelection()
  if (!position) return 'Ln -, Col -'
  const selected = selection ? (editor.getModel()?.getCharacterCountInRange(selection) ?? 0) : 0
  const count = selected > 0 ? ` (${selected} selected)` : ''
  return `Ln ${position.lineNumber}, Col ${position.column}${count}`
}
