import type { TextModel } from '../editor/editor-types'

/** Replaces a document's text as one undoable edit. Only the differing range is edited, to preserve cursors. */
export function replaceText(model: TextModel, newText: string): void {
  const oldText = model.getValue()
  const text = newText.replace(/\r\n?|\n/g, model.getEOL())
  const shorter = Math.min(oldText.length, text.length)
  let start = 0
  while (start < shorter && oldText[start] === text[start]) start++
  if (splitsSurrogatePair(oldText, start)) start--
  let end = 0
  while (end < shorter - start && oldText.at(-1 - end) === text.at(-1 - end)) end++
  if (splitsSurrogatePair(oldText, oldText.length - end)) end--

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

/** Monaco doesn't allow an edit to start or end inside a surrogate pair. */
const splitsSurrogatePair = (text: string, at: number) =>
  /[\uDC00-\uDFFF]/.test(text.charAt(at)) && /[\uD800-\uDBFF]/.test(text.charAt(at - 1))
