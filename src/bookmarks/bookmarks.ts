import { createEmitter } from '@tarn-forge/common/emitter'
import type { Rename } from '../files/rename'
import {
  type Bookmark,
  type BookmarksByRoot,
  type MarkedLine,
  parseBookmarks,
  serializeBookmarks,
  toggleNumbered,
  togglePlain,
} from './bookmark'

export const BOOKMARKS_KEY = 'tarn-forge.bookmarks.v1'

/** The bookmarks of one root folder. Until it is known they are kept in memory only. */
export type Bookmarks = ReturnType<typeof createBookmarks>

/** `presentLine` returns where unsaved edits have moved a line of a saved file. */
export function createBookmarks(
  storage: Pick<Storage, 'getItem' | 'setItem'>,
  presentLine = (_uri: string, line: number) => line,
) {
  let root: string | null = null
  let withoutRoot: readonly Bookmark[] = []
  let stored: BookmarksByRoot = {}
  let lastWriteFailed = false
  /** The positions of bookmarks that unsaved edits have moved, by id. They are shown but not stored. */
  const unsavedMoves = new Map<string, MarkedLine>()
  const changed = createEmitter<[]>()

  const bookmarks = {
    list: (): readonly Bookmark[] =>
      (root === null ? withoutRoot : (stored[root] ?? [])).map(withUnsavedMove),
    onDidChange: changed.on,

    useRoot(next: string | null) {
      if (next === root) return
      root = next
      bookmarks.reload()
    },

    /** Reloads from storage, which other windows also write. */
    reload() {
      const known = new Map(bookmarks.list().map(({ id, line }) => [id, line]))
      stored = read()
      const changedLines = bookmarks.list().filter(({ id, line }) => known.get(id) !== line)
      for (const { id, uri, line, preview } of changedLines) {
        const present = presentLine(uri, line)
        if (present !== line) unsavedMoves.set(id, { uri, line: present, preview })
      }
      changed.emit()
    },

    /** `savedLine` is the number that the marked line has in the saved file. */
    toggle(marked: MarkedLine, number: number | null, savedLine = marked.line) {
      commit((list) => {
        const shown = list.map(withUnsavedMove)
        const toggled = number === null ? togglePlain(shown, marked) : toggleNumbered(shown, marked, number)
        return toggled.map(
          (bookmark) => list.find(({ id }) => id === bookmark.id) ?? toStored(bookmark, savedLine),
        )
      })
    },

    clearFile: (uri: string) => commit((list) => list.filter((bookmark) => bookmark.uri !== uri)),

    /** Shows bookmarks, given by id, at new lines until `saveMoves` or `discardMoves` is called. */
    move(moved: Map<string, MarkedLine>) {
      for (const [id, marked] of moved) unsavedMoves.set(id, marked)
      changed.emit()
    },

    /** Stores the positions of a document's bookmarks. `toSavedLine` accounts for edits made during the save. */
    saveMoves(uri: string, toSavedLine: (line: number) => number) {
      if (!bookmarks.list().some((bookmark) => bookmark.uri === uri)) return
      commit((list) =>
        list.map((bookmark) => {
          if (bookmark.uri !== uri) return bookmark
          const shown = withUnsavedMove(bookmark)
          return toStored(shown, toSavedLine(shown.line))
        }),
      )
    },

    /** Moves the bookmarks of renamed documents to their new URIs, in all folders. */
    followRename({ newUriOf }: Rename) {
      const follow = <Marked extends { uri: string }>(marked: Marked): Marked => ({
        ...marked,
        uri: newUriOf(marked.uri) ?? marked.uri,
      })
      for (const [id, marked] of unsavedMoves) unsavedMoves.set(id, follow(marked))
      withoutRoot = withoutRoot.map(follow)
      stored = read()
      const isStored = Object.values(stored).some((list) =>
        list.some(({ uri }) => newUriOf(uri) !== undefined),
      )
      if (isStored) {
        stored = Object.fromEntries(Object.entries(stored).map(([root, list]) => [root, list.map(follow)]))
        write()
      }
      changed.emit()
    },

    /** Returns a document's bookmarks to their stored lines. */
    discardMoves(uri: string) {
      const ids = [...unsavedMoves].filter(([, marked]) => marked.uri === uri).map(([id]) => id)
      for (const id of ids) unsavedMoves.delete(id)
      if (ids.length > 0) changed.emit()
    },
  }
  return bookmarks

  function withUnsavedMove(bookmark: Bookmark): Bookmark {
    return { ...bookmark, ...unsavedMoves.get(bookmark.id) }
  }

  /** Returns the bookmark at its saved line, and keeps its current line as an unsaved move if that differs. */
  function toStored(bookmark: Bookmark, savedLine: number): Bookmark {
    const { id, uri, line, preview } = bookmark
    if (line === savedLine) unsavedMoves.delete(id)
    else unsavedMoves.set(id, { uri, line, preview })
    return { ...bookmark, line: savedLine }
  }

  /** Applies a change to freshly read state, so that changes from other windows aren't lost. */
  function commit(change: (list: readonly Bookmark[]) => readonly Bookmark[]) {
    if (root === null) withoutRoot = change(withoutRoot)
    else {
      stored = read()
      stored = { ...stored, [root]: change(stored[root] ?? []) }
      write()
    }
    changed.emit()
  }

  function read(): BookmarksByRoot {
    if (lastWriteFailed) return stored
    try {
      return parseBookmarks(storage.getItem(BOOKMARKS_KEY))
    } catch {
      return stored // storage is disabled
    }
  }

  function write() {
    try {
      storage.setItem(BOOKMARKS_KEY, serializeBookmarks(stored))
      lastWriteFailed = false
    } catch {
      // Storage is full or disabled; keep the bookmarks in memory.
      lastWriteFailed = true
    }
  }
}
