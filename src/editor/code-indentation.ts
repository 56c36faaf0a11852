import { guessIndentation } from 'monaco-editor/editor/common/model/indentationGuesser.js'
import type { CodeEditor, TextModel } from './editor-types'

type Indentation = Pick<ReturnType<TextModel['getOptions']>, 'insertSpaces' | 'indentSize'>

const CODE_START = '<![CDATA['
const CODE_END = ']]>'
const X_PLUS_PLUS_INDENT = 4

/** The indentation that Monaco detected for a whole element file, which is mostly that of its markup. */
const markupIndentation = new WeakMap<TextModel, Indentation>()

/** Makes the code in an element file keep its own indentation, which often differs from the markup around it. */
export function indentLikeSurroundingCode(editor: CodeEditor): void {
  let shown: TextModel | null = null
  let line = 0
  let startedCode = false
  const update = () => {
    const model = editor.getModel()
    const lineNumber = editor.getPosition()?.lineNumber ?? 0
    const startsCode = lineNumber > 0 && !!model?.getLineContent(lineNumber).includes(CODE_START)
    // The focused editor decides if two editors show the same document.
    if (!editor.hasTextFocus()) return
    if (model === shown && lineNumber === line && startsCode === startedCode) return
    shown = model
    line = lineNumber
    startedCode = startsCode
    if (model?.getLanguageId() !== 'xml') return
    const { insertSpaces, indentSize } = model.getOptions()
    if (!markupIndentation.has(model)) markupIndentation.set(model, { insertSpaces, indentSize })
    model.updateOptions(indentationOfCode(model, lineNumber) ?? markupIndentation.get(model)!)
  }
  editor.onDidChangeCursorPosition(update)
  editor.onDidFocusEditorText(() => {
    shown = null
    update()
  })
}

/** In a label file, a line that begins with a space is a comment of the label above. */
export function beginLabelsWithoutIndentation(editor: CodeEditor): void {
  // Monaco reads the option while it attaches the new model.
  editor.onWillChangeModel(({ newModelUrl }) => {
    const isLabelFile = newModelUrl?.path.toLowerCase().endsWith('.label.txt')
    editor.updateOptions({ autoIndent: isLabelFile ? 'none' : 'full' })
  })
}

/** Returns null for a line of markup. */
function indentationOfCode(model: TextModel, lineNumber: number): Indentation | null {
  // The line on which the code starts has the indentation of the markup.
  let first = lineNumber
  for (; first > 0; first--) {
    const line = model.getLineContent(first)
    if (line.includes(CODE_START)) break
    if (line.includes(CODE_END)) return null
  }
  if (first === 0) return null
  const lines: string[] = []
  for (let at = first + 1; ; at++) {
    // Without an end, most of the lines can be markup.
    if (at > model.getLineCount()) return { insertSpaces: true, indentSize: X_PLUS_PLUS_INDENT }
    const line = model.getLineContent(at)
    if (line.includes(CODE_END)) break
    lines.push(line)
  }
  const { insertSpaces, tabSize } = guessIndentation(
    {
      getLineCount: () => lines.length,
      getLineLength: (at) => lines[at - 1]!.length,
      getLineContent: (at) => lines[at - 1]!,
      getLineCharCode: (at, index) => lines[at - 1]!.charCodeAt(index),
    },
    X_PLUS_PLUS_INDENT,
    true,
  )
  return { insertSpaces, indentSize: tabSize }
}
