import { createEmitter } from '@tarn-forge/common/emitter'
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

/** The bookmarks of the open workspace folder. Without a folder they are kept in memory only. */
export type Bookmarks = ReturnType<typeof createBookmarks>

export function createBookmarks(storage: Pick<Storage, 'getItem' | 'setItem'>) {
  let root: string | null = null
  let withoutRoot: readonly Bookmark[] = []
  let stored: BookmarksByRoot = {}
  let lastWriteFailed = false
  const changed = createEmitter<[]>()

  const bookmarks = {
    list: (): readonly Bookmark[] => (root === null ? withoutRoot : (stored[root] ?? [])),
    onDidChange: changed.on,

    useRoot(next: string | null) {
      root = next
      bookmarks.reload()
    },

    /** Reloads from storage, which other windows also write. */
    reload() {
      stored = read()
      changed.emit()
    },

    toggle: (marked: MarkedLine, number: number | null) =>
      commit((list) => (number === null ? togglePlain(list, marked) : toggleNumbered(list, marked, number))),

    clearFile: (uri: string) => commit((list) => list.filter((bookmark) => bookmark.uri !== uri)),

    /** Takes over the new lines of bookmarks, by their ids. */
    move: (moved: Map<string, MarkedLine>) =>
      commit((list) => list.map((bookmark) => ({ ...bookmark, ...moved.get(bookmark.id) }))),
  }
  return bookmarks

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
