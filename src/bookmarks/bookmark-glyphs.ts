/*
 * Draws a decoration for each bookmark and uses it to track the bookmark's line. A change of the
 * bookmarks redraws every model. An edit reads back where the decorations are now and reports the
 * moved lines to the bookmarks, whose change event redraws again. The map from bookmark id to
 * decoration id connects the two directions.
 */
import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from '../editor/editor-types'
import { type Bookmark, type MarkedLine, previewOf } from './bookmark'
import type { Bookmarks } from './bookmarks'

/** Marks the bookmarked lines of every open document, and lets the bookmarks follow their lines through edits. */
export function showBookmarkGlyphs(monaco: typeof Monaco, bookmarks: Bookmarks): void {
  /** The decorations of each document, by bookmark. */
  const decorations = new WeakMap<TextModel, Map<string, string>>()

  for (const model of monaco.editor.getModels()) follow(model)
  monaco.editor.onDidCreateModel(follow)
  bookmarks.onDidChange(() => monaco.editor.getModels().forEach(show))

  function follow(model: TextModel) {
    show(model)
    model.onDidChangeContent(() => takeOverMoves(model))
  }

  function show(model: TextModel) {
    const shown = [...(decorations.get(model)?.values() ?? [])]
    const marked = bookmarksIn(model)
    // With no bookmarks left but old decorations shown, the call below must still run, because it
    // removes them.
    if (shown.length + marked.length === 0) return
    const ids = model.deltaDecorations(shown, marked.map(decorationOf))
    decorations.set(model, new Map(marked.map(({ id }, index) => [id, ids[index]!])))
  }

  function takeOverMoves(model: TextModel) {
    // All moves are collected before `move` is called, because its change event redraws the
    // decorations. Moving one bookmark at a time would put the others back on their old lines
    // before those were read.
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

  // The number is compared with null because 0 is a valid bookmark number.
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

export function markedLine(model: TextModel, line: number): MarkedLine {
  return { uri: model.uri.toString(), line, preview: previewOf(model.getLineContent(line)) }
}
