import { createEmitter } from '@tarn-forge/common/emitter'
import {
  type Bookmark,
  type BookmarksByRoot,
  type MarkedLine,
  parseBookmarks,
  storedText,
  toggleNumbered,
  togglePlain,
} from './bookmark'

export const BOOKMARKS_KEY = 'tarn-forge.bookmarks.v1'

/** The bookmarks of the open workspace folder; without one they last as long as the page. */
export type Bookmarks = ReturnType<typeof createBookmarks>

export function createBookmarks(storage: Pick<Storage, 'getItem' | 'setItem'>) {
  let root: string | null = null
  let withoutRoot: readonly Bookmark[] = []
  let stored: BookmarksByRoot = {}
  let isStorageBehind = false
  const changed = createEmitter<[]>()

  const bookmarks = {
    list: (): readonly Bookmark[] => (root === null ? withoutRoot : (stored[root] ?? [])),
    onDidChange: changed.on,

    useRoot(next: string | null) {
      root = next
      bookmarks.readAgain()
    },

    /** Other windows write the same storage. */
    readAgain() {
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

  /** Applies one change to what is stored now, so that the bookmarks of other windows stay. */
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
    if (isStorageBehind) return stored
    try {
      return parseBookmarks(storage.getItem(BOOKMARKS_KEY))
    } catch {
      return stored // storage is switched off
    }
  }

  function write() {
    try {
      storage.setItem(BOOKMARKS_KEY, storedText(stored))
      isStorageBehind = false
    } catch {
      // Full or switched off: the bookmarks then last as long as the page.
      isStorageBehind = true
    }
  }
}
