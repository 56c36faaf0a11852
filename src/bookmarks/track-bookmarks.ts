import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'
import type { Documents } from '../files/documents'
import { type Bookmark, type MarkedLine, previewOf } from './bookmark'
import type { Bookmarks } from './bookmarks'
import { type LineEdit, lineBeforeEdits, lineEditsOf } from './line-edits'

/**
 * Shows the bookmarks of open documents in the gutter and moves them along with edits. A move is stored when the
 * document is saved, and undone when the document is closed or reloaded from its file.
 */
export function trackBookmarks(monaco: typeof Monaco, documents: Documents, bookmarks: Bookmarks) {
  /** The decoration ids of each document, by bookmark id. */
  const decorations = new WeakMap<TextModel, Map<string, string>>()
  /** The line edits of each document since it was last saved or loaded. */
  const unsavedEdits = new Map<string, LineEdit[]>()

  for (const model of monaco.editor.getModels()) track(model)
  monaco.editor.onDidCreateModel(track)
  bookmarks.onDidChange(() => monaco.editor.getModels().forEach(show))
  documents.onDidLoad(discardMoves)
  documents.onDidSave((uri, versionId = Number.POSITIVE_INFINITY) => {
    const laterEdits = editsOf(uri).filter((edit) => edit.versionId > versionId)
    unsavedEdits.set(uri, laterEdits)
    bookmarks.saveMoves(uri, (line) => lineBeforeEdits(laterEdits, line))
  })

  return {
    toggle(model: TextModel, line: number, number: number | null) {
      const savedLine = lineBeforeEdits(editsOf(model.uri.toString()), line)
      bookmarks.toggle(markedLine(model, line), number, savedLine)
    },
  }

  function track(model: TextModel) {
    const uri = model.uri.toString()
    show(model)
    model.onDidChangeContent((event) => {
      const edits = lineEditsOf(event)
      if (edits.length > 0) unsavedEdits.set(uri, editsOf(uri).concat(edits))
      reportMoves(model)
    })
    model.onWillDispose(() => discardMoves(uri))
  }

  function editsOf(uri: string) {
    return unsavedEdits.get(uri) ?? []
  }

  function discardMoves(uri: string) {
    unsavedEdits.delete(uri)
    bookmarks.discardMoves(uri)
  }

  function show(model: TextModel) {
    const shown = [...(decorations.get(model)?.values() ?? [])]
    const marked = bookmarksIn(model)
    if (shown.length + marked.length === 0) return
    const ids = model.deltaDecorations(shown, marked.map(decorationOf))
    decorations.set(model, new Map(marked.map(({ id }, index) => [id, ids[index]!])))
  }

  function reportMoves(model: TextModel) {
    const moved = new Map<string, MarkedLine>()
    for (const { id, line } of bookmarksIn(model)) {
      const range = model.getDecorationRange(decorations.get(model)?.get(id) ?? '')
      if (range && range.startLineNumber !== line) moved.set(id, markedLine(model, range.startLineNumber))
    }
    if (moved.size > 0) bookmarks.move(moved)
  }

  function bookmarksIn(model: TextModel) {
    const uri = model.uri.toString()
    return bookmarks.list().filter((bookmark) => bookmark.uri === uri)
  }

  function decorationOf({ line, number }: Bookmark): Monaco.editor.IModelDeltaDecoration {
    return {
      range: new monaco.Range(line, 1, line, 1),
      options: {
        isWholeLine: true,
        stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
        glyphMarginClassName: number === null ? 'xpp-bookmark-glyph' : 'xpp-bookmark-glyph numbered',
        glyphMarginHoverMessage: { value: number === null ? 'Bookmark' : `Bookmark ${number}` },
      },
    }
  }
}

function markedLine(model: TextModel, line: number): MarkedLine {
  return { uri: model.uri.toString(), line, preview: previewOf(model.getLineContent(line)) }
}
