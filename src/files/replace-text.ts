import type { TextModel } from '../editor/editor-types'

/** Puts other text into a document. It can be undone, and only the part that differs moves cursors and marks. */
export function replaceText(model: TextModel, newText: string): void {
  const oldText = model.getValue()
  const text = newText.replace(/\r\n?|\n/g, model.getEOL())
  const shorter = Math.min(oldText.length, text.length)
  let start = 0
  while (start < shorter && oldText[start] === text[start]) start++
  if (isHalfLetter(oldText, start)) start--
  let end = 0
  while (end < shorter - start && oldText.at(-1 - end) === text.at(-1 - end)) end++
  if (isHalfLetter(oldText, oldText.length - end)) end--

  const from = model.getPositionAt(start)
  const to = model.getPositionAt(oldText.length - end)
  const range = {
    startLineNumber: from.lineNumber,
    startColumn: from.column,
    endLineNumber: to.lineNumber,
    endColumn: to.column,
  }
  model.pushStackElement()
  model.pushEditOperations(null, [{ range, text: text.slice(start, text.length - end) }], () => null)
  model.pushStackElement()
}

/** Whether the place lies between the two halves of a letter such as an emoji; the editor takes no edits there. */
const isHalfLetter = (text: string, at: number) =>
  /[\uDC00-\uDFFF]/.test(text.charAt(at)) && /[\uD800-\uDBFF]/.test(text.charAt(at - 1))
