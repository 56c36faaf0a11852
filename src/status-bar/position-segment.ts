import { createCleanup } from '@tarn-forge/common/cleanup'
import type * as Monaco from 'monaco-editor/editor.js'
import { createStatusSegment } from './status-segment'

/** Line, column and selection of one editor; hidden until there is one. */
export function createPositionSegment() {
  const element = createStatusSegment('status-position', 'Go to Line/Column…')
  element.hidden = true
  let listening = createCleanup()

  return {
    element,

    track(editor: Monaco.editor.IStandaloneCodeEditor) {
      const show = () => {
        element.textContent = positionText(editor)
      }
      listening.dispose()
      listening = createCleanup()
      // A selection event comes with every move of the cursor.
      for (const event of [editor.onDidChangeCursorSelection, editor.onDidChangeModel]) {
        const subscription = event(show)
        listening.add(() => subscription.dispose())
      }
      element.hidden = false
      show()
    },
  }
}

function positionText(editor: Monaco.editor.IStandaloneCodeEditor): string {
  const position = editor.getPosition()
  const selection = editor.getSelection()
  if (!position) return 'Ln -, Col -'
  const selected = selection ? (editor.getModel()?.getCharacterCountInRange(selection) ?? 0) : 0
  const count = selected > 0 ? ` (${selected} selected)` : ''
  return `Ln ${position.lineNumber}, Col ${position.column}${count}`
}
