import type { CodeEditor } from '../editor/editor-types'
import { createSubscriptions } from '../editor/subscriptions'
import { createStatusSegment } from './status-segment'

/** Line, column and selection of one editor; hidden until there is one. */
export function createPositionSegment() {
  const element = createStatusSegment('status-position', 'Go to Line/Column…')
  element.hidden = true
  const follow = createSubscriptions()

  return {
    element,

    track(editor: CodeEditor) {
      const show = () => {
        element.textContent = positionText(editor)
      }
      // A selection event comes with every move of the cursor.
      follow(editor.onDidChangeCursorSelection(show), editor.onDidChangeModel(show))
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
