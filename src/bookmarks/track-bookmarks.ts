/*
 * Joins the bookmark list to the line markers of the open documents. The markers ask for a
 * document's bookmarks by its URI and report its edits, saves and discards, which are passed on to
 * the bookmark list. A change to that list in turn has the markers of the open models drawn again.
 */
import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'
import { trackLineMarkers } from '../editor/line-markers'
import type { Workbench } from '../workbench/workbench'
import { type Bookmark, type MarkedLine, previewOf } from './bookmark'
import type { Bookmarks } from './bookmarks'

/**
 * Shows the bookmarks of open documents in the gutter and moves them along with edits. A move is stored when the
 * document is saved or its file has changed, and undone when the document is closed or reverted.
 */
export function trackBookmarks(
  { monaco, documents, movedLines }: Pick<Workbench, 'monaco' | 'documents' | 'movedLines'>,
  bookmarks: Bookmarks,
) {
  const markers = trackLineMarkers(monaco, documents, movedLines, {
    markersIn: bookmarksIn,
    decorationOf,
    onEdit: reportMoves,
    onSave: bookmarks.saveMoves,
    onDiscard: bookmarks.discardMoves,
  })
  documents.onRename(bookmarks.followRename)
  // Each model is redrawn, not just the one that changed, because the callback doesn't look at
  // which bookmarks are affected.
  bookmarks.onDidChange(() => monaco.editor.getModels().forEach(markers.draw))

  return {
    toggle(model: TextModel, line: number, number: number | null) {
      bookmarks.toggle(markedLine(model, line), number, movedLines.savedLine(model.uri.toString(), line))
    },
  }

  function reportMoves(model: TextModel) {
    const moved = new Map<string, MarkedLine>()
    for (const bookmark of bookmarksIn(model.uri.toString())) {
      const line = markers.currentLine(model, bookmark)
      if (line !== bookmark.line) moved.set(bookmark.id, markedLine(model, line))
    }
    if (moved.size > 0) bookmarks.move(moved)
  }

  function bookmarksIn(uri: string) {
    return bookmarks.list().filter((bookmark) => bookmark.uri === uri)
  }
}

function decorationOf({ number }: Bookmark): Monaco.editor.IModelDecorationOptions {
  return {
    isWholeLine: true,
    glyphMarginClassName: number === null ? 'xpp-bookmark-glyph' : 'xpp-bookmark-glyph numbered',
    glyphMarginHoverMessage: { value: number === null ? 'Bookmark' : `Bookmark ${number}` },
  }
}

function markedLine(model: TextModel, line: number): MarkedLine {
  return { uri: model.uri.toString(), line, preview: previewOf(model.getLineContent(line)) }
}
