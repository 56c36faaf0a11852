import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'
import type { Documents } from './documents'

interface TextRange {
  start: number
  end: number
}

/**
 * Returns a function that returns where an XML document was edited since its file's text was last loaded. After a rename
 * of the file, that is anywhere.
 */
export function trackEditedText(
  monaco: typeof Monaco,
  documents: Pick<Documents, 'onDidLoad'>,
): (model: TextModel) => TextRange[] {
  /** The decorations that follow the edited ranges. */
  const decorations = new WeakMap<TextModel, string[]>()
  const options = { stickiness: monaco.editor.TrackedRangeStickiness.AlwaysGrowsWhenTypingAtEdges }
  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  documents.onDidLoad((uri) => {
    const model = monaco.editor.getModel(monaco.Uri.parse(uri))
    if (model) decorations.set(model, model.deltaDecorations(decorations.get(model) ?? [], []))
  })

  function track(model: TextModel) {
    model.onDidChangeContent(({ changes }) => {
      if (model.getLanguageId() !== 'xml') return
      const ids = decorations.get(model) ?? []
      const ranges = changedRanges(changes).map(({ start, end }) =>
        monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
      )
      // The range of steady typing grows with it.
      const latest = ids.length > 0 ? model.getDecorationRange(ids.at(-1)!) : null
      const added = ranges
        .filter((range) => !latest?.containsRange(range))
        .map((range) => ({ range, options }))
      if (added.length > 0) decorations.set(model, ids.concat(model.deltaDecorations([], added)))
    })
  }

  return (model) =>
    decorations.get(model)?.flatMap((id) => {
      const range = model.getDecorationRange(id)
      if (!range) return []
      return {
        start: model.getOffsetAt(range.getStartPosition()),
        end: model.getOffsetAt(range.getEndPosition()),
      }
    }) ?? [{ start: 0, end: model.getValueLength() }]
}

/** Returns where the changes of one edit are in the new text. */
export function changedRanges(changes: readonly Monaco.editor.IModelContentChange[]): TextRange[] {
  let shift = 0
  return changes
    .toSorted((a, b) => a.rangeOffset - b.rangeOffset)
    .map(({ rangeOffset, rangeLength, text }) => {
      const start = rangeOffset + shift
      shift += text.length - rangeLength
      return { start, end: start + text.length }
    })
}
