import type * as Monaco from 'monaco-editor/editor.js'
import { lineAnchor } from '../editor/line-markers'

/** Marks the line at which the program is paused. The mark is on the text model, so it survives a tab switch. */
export function createStopLine(monaco: typeof Monaco) {
  let removeMark: (() => void) | undefined

  return {
    clear,
    /** Marks nothing if the file isn't open. */
    show(uri: string, line: number) {
      clear()
      const models = monaco.editor.getModels()
      // On Windows an adapter may spell a path in another case than the open document.
      const model =
        models.find((open) => open.uri.toString() === uri) ??
        models.find((open) => open.uri.toString().toLowerCase() === uri.toLowerCase())
      if (!model) return
      const options: Monaco.editor.IModelDecorationOptions = {
        isWholeLine: true,
        className: 'xpp-debug-stop-line',
        glyphMarginClassName: 'xpp-debug-stop-glyph',
        // The arrow covers the glyph of a breakpoint on the same line.
        glyphMargin: { position: monaco.editor.GlyphMarginLane.Right },
        zIndex: 1,
        stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
      }
      const ids = model.deltaDecorations([], [{ range: lineAnchor(model, line), options }])
      removeMark = () => model.isDisposed() || model.deltaDecorations(ids, [])
    },
  }

  function clear() {
    removeMark?.()
    removeMark = undefined
  }
}
