import type * as Monaco from 'monaco-editor/editor.js'
import { wasFocusedLast } from '../dom/last-focused-window'
import type { Documents } from '../files/documents'
import type { TextModel } from './editor-types'
import type { MovedLines } from './moved-lines'

/** Owns markers that are stored by line number, such as bookmarks or breakpoints. */
interface MarkerOwner<Marker> {
  markersIn(uri: string): readonly Marker[]
  decorationOf(marker: Marker): Monaco.editor.IModelDecorationOptions
  onEdit?(model: TextModel): void
  /** The file has a new text. `toSavedLine` returns where a line of the document is in it, without unsaved edits. */
  onSave(uri: string, toSavedLine: (line: number) => number): void
  /** The document was closed or reverted, so its markers belong on their saved lines again. */
  onDiscard(uri: string): void
}

/**
 * Draws markers as decorations of the text models, where they follow edits whichever editors show the document.
 * A document is drawn when it is opened; call `draw` after its markers have changed.
 */
export function trackLineMarkers<Marker extends { id: string; line: number }>(
  monaco: typeof Monaco,
  documents: Pick<Documents, 'onDidLoad' | 'onDidChangeFile' | 'onDidSave'>,
  movedLines: Pick<MovedLines, 'savedLine'>,
  owner: MarkerOwner<Marker>,
) {
  /** The decoration ids of each document, by marker id. */
  const decorations = new WeakMap<TextModel, Map<string, string>>()

  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  documents.onDidSave((uri) => save(uri))
  // Only one window may store where a change by another program has moved the markers, so that none moves them again.
  documents.onDidChangeFile(({ uri }) => {
    if (wasFocusedLast()) save(uri.toString())
  })
  documents.onDidLoad((uri, hadEdits) => {
    if (hadEdits || !wasFocusedLast()) owner.onDiscard(uri)
    else save(uri)
  })

  return {
    draw,
    /** Returns the line to which edits have moved the marker's decoration. */
    currentLine(model: TextModel, { id, line }: Marker): number {
      const decorationId = decorations.get(model)?.get(id)
      return (decorationId && model.getDecorationRange(decorationId)?.startLineNumber) || line
    },
  }

  function track(model: TextModel) {
    const uri = model.uri.toString()
    draw(model)
    model.onDidChangeContent(() => {
      restoreAnchors(model)
      owner.onEdit?.(model)
    })
    model.onWillDispose(() => owner.onDiscard(uri))
  }

  /** Anchors markers again whose character was deleted. Otherwise text typed in its place would push them along. */
  function restoreAnchors(model: TextModel) {
    const ids = decorations.get(model)
    for (const [markerId, id] of ids ?? []) {
      const range = model.getDecorationRange(id)
      const options = model.getDecorationOptions(id)
      if (!options || !range?.isEmpty()) continue
      const anchored = { range: lineAnchor(model, range.startLineNumber), options }
      ids!.set(markerId, model.deltaDecorations([id], [anchored])[0]!)
    }
  }

  /** `movedLines` was created first, so it has already received the same event. */
  function save(uri: string) {
    owner.onSave(uri, (line) => movedLines.savedLine(uri, line))
  }

  function draw(model: TextModel) {
    const shown = decorations.get(model) ?? new Map<string, string>()
    const markers = owner.markersIn(model.uri.toString())
    if (shown.size + markers.length === 0) return
    const rangeOf = ({ id, line }: Marker) => {
      const range = shown.has(id) ? model.getDecorationRange(shown.get(id)!) : null
      // If the line was joined with the one above, the marker stays with its own statement.
      return range?.startLineNumber === line ? range : lineAnchor(model, line)
    }
    const stickiness = monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges
    const ids = model.deltaDecorations(
      [...shown.values()],
      markers.map((marker) => ({
        range: rangeOf(marker),
        options: { stickiness, ...owner.decorationOf(marker) },
      })),
    )
    decorations.set(model, new Map(markers.map(({ id }, index) => [id, ids[index]!])))
  }
}

/**
 * Returns the range of the line's first character that isn't white space. A decoration there stays with its statement
 * when a line is inserted between the indentation and the statement.
 */
export function lineAnchor(model: TextModel, line: number): Monaco.IRange {
  const lineNumber = Math.min(line, model.getLineCount())
  const column = model.getLineFirstNonWhitespaceColumn(lineNumber)
  return {
    startLineNumber: lineNumber,
    startColumn: column || 1,
    endLineNumber: lineNumber,
    endColumn: column + 1,
  }
}
