import type * as Monaco from 'monaco-editor/editor.js'
import { wasFocusedLast } from '../dom/last-focused-window'
import type { Documents } from '../files/documents'
import type { TextModel } from './editor-types'
import {
  changesBeforeNewModel,
  changesToAndFrom,
  type LineChange,
  lineAfterChanges,
  lineBeforeChanges,
  onLineChange,
} from './line-edits'

/** Owns markers that are stored by line number, such as bookmarks or breakpoints. */
interface MarkerOwner<Marker> {
  markersIn(uri: string): readonly Marker[]
  decorationOf(marker: Marker): Monaco.editor.IModelDecorationOptions
  onEdit?(model: TextModel): void
  /** `toSavedLine` maps a current line to the saved file; they differ if the user typed during the save. */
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
  documents: Pick<Documents, 'onDidLoad' | 'onDidMerge' | 'onDidSave' | 'onRename'>,
  owner: MarkerOwner<Marker>,
) {
  /** The decoration ids of each document, by marker id. */
  const decorations = new WeakMap<TextModel, Map<string, string>>()
  /** What has moved the lines of each document since it was last saved or loaded. */
  const unsavedChanges = new Map<string, LineChange[]>()

  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  documents.onDidLoad((uri, hadEdits) => {
    // The markers have followed a change by another program. Only one window may store that, so that none moves them
    // again.
    if (hadEdits || !wasFocusedLast()) return discard(uri)
    unsavedChanges.delete(uri)
    owner.onSave(uri, (line) => line)
  })
  documents.onDidMerge((model, text) => {
    const uri = model.uri.toString()
    const changes = [changesToAndFrom(model, text)[1]]
    unsavedChanges.set(uri, changes)
    if (wasFocusedLast()) owner.onSave(uri, (line) => lineBeforeChanges(changes, line))
  })
  documents.onDidSave((uri, versionId = Number.POSITIVE_INFINITY) => {
    const later = changesOf(uri).filter((change) => change.versionId > versionId)
    unsavedChanges.set(uri, later)
    owner.onSave(uri, (line) => lineBeforeChanges(later, line))
  })
  documents.onRename(({ newUriOf }) => {
    for (const [uri, changes] of [...unsavedChanges]) {
      const newUri = newUriOf(uri)
      if (newUri !== undefined) unsavedChanges.set(newUri, changesBeforeNewModel(changes))
    }
  })

  return {
    draw,
    /** Returns the line to which edits have moved the marker's decoration. */
    currentLine(model: TextModel, { id, line }: Marker): number {
      const decorationId = decorations.get(model)?.get(id)
      return (decorationId && model.getDecorationRange(decorationId)?.startLineNumber) || line
    },
    /** Returns the number that a line of the document has in the saved file. */
    savedLine: (uri: string, line: number) => lineBeforeChanges(changesOf(uri), line),
    /** Returns the number that a line of the saved file has in the document. */
    presentLine: (uri: string, line: number) => lineAfterChanges(changesOf(uri), { line, column: 1 }),
  }

  function track(model: TextModel) {
    const uri = model.uri.toString()
    draw(model)
    onLineChange(model, (change) => unsavedChanges.set(uri, [...changesOf(uri), change]))
    model.onDidChangeContent(() => {
      restoreAnchors(model)
      owner.onEdit?.(model)
    })
    model.onWillDispose(() => discard(uri))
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

  function changesOf(uri: string) {
    return unsavedChanges.get(uri) ?? []
  }

  function discard(uri: string) {
    unsavedChanges.delete(uri)
    owner.onDiscard(uri)
  }

  function draw(model: TextModel) {
    const shown = [...(decorations.get(model)?.values() ?? [])]
    const markers = owner.markersIn(model.uri.toString())
    if (shown.length + markers.length === 0) return
    const stickiness = monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges
    const ids = model.deltaDecorations(
      shown,
      markers.map((marker) => ({
        range: lineAnchor(model, marker.line),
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
