/*
 * Tests the bookmark state without a page. Each `openIn` call acts as one window with its own
 * memory, and windows that are given the same storage object see each other's writes. Places are
 * written as "uri:line", and `shown` gives the list back in the same form with the number or a
 * dot.
 */
import { expect, test } from 'vitest'
import { toRename } from '../files/rename'
import { type Bookmark, groupByDocument, previewOf } from './bookmark'
import { BOOKMARKS_KEY, createBookmarks } from './bookmarks'

/** Storage that every window of the application shares. */
function sharedStorage(text?: unknown) {
  // Without a text this stores "null", which parses to no bookmarks.
  const items = new Map([[BOOKMARKS_KEY, JSON.stringify(text ?? null)]])
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  }
}

function openIn(storage: ReturnType<typeof sharedStorage>, root: string | null = 'C:/Fleet') {
  const bookmarks = createBookmarks(storage)
  bookmarks.useRoot(root)
  return {
    ...bookmarks,
    at: (place: string, number: number | null = null) => {
      const [, uri, line] = /(.*):(\d+)/.exec(place)!
      bookmarks.toggle({ uri: uri!, line: Number(line), preview: '' }, number)
    },
    shown: () => bookmarks.list().map(({ uri, line, number }) => `${uri}:${line} ${number ?? '●'}`),
  }
}

test('plain bookmarks toggle, and each number is unique in the workspace', () => {
  const { at, shown } = openIn(sharedStorage())
  at('a:12')
  at('a:5', 3)
  at('a:5')
  expect(shown()).toEqual(['a:12 ●', 'a:5 3', 'a:5 ●'])
  at('b:9')
  // Number 3 leaves a:5 and also replaces the plain bookmark of b:9.
  at('b:9', 3)
  at('a:12')
  expect(shown()).toEqual(['a:5 ●', 'b:9 3'])
  at('b:9', 3)
  expect(shown()).toEqual(['a:5 ●'])
})

test('two windows keep each other’s bookmarks', () => {
  const storage = sharedStorage()
  const [one, other] = [openIn(storage), openIn(storage)]
  one.at('a:1')
  other.at('b:2')
  // This window hasn't seen b:2 yet. Clearing writes the whole state even though nothing matches
  // "c", so b:2 survives only because the state is read again first.
  one.clearFile('c')
  expect(openIn(storage).shown()).toEqual(['a:1 ●', 'b:2 ●'])
})

test('bookmarks are stored per workspace, and not at all without one', () => {
  const storage = sharedStorage()
  openIn(storage).at('a:1')
  openIn(storage, 'C:/Other').at('a:2')
  openIn(storage, null).at('a:3')
  expect(openIn(storage).shown()).toEqual(['a:1 ●'])
  // The second toggle removes the folder's last bookmark, and folders with an empty list aren't
  // written.
  openIn(storage).at('a:1')
  expect(Object.keys(JSON.parse(storage.getItem(BOOKMARKS_KEY)!).byRoot)).toEqual(['C:/Other'])
})

test('the bookmarks of renamed files follow them in every workspace', () => {
  const storage = sharedStorage()
  openIn(storage).at('file:///aot/a:1')
  // This path merely begins with the same characters as the renamed folder, so it must stay.
  openIn(storage).at('file:///aot2/a:1')
  const { followRename, shown } = openIn(storage, 'C:/Other')
  followRename(toRename({ from: '/aot', to: '/new' }))
  expect(shown()).toEqual([])
  expect(openIn(storage).shown()).toEqual(['file:///new/a:1 ●', 'file:///aot2/a:1 ●'])
})

test('invalid entries are skipped, and bookmarks survive in memory when storage is full', () => {
  const good = { id: 'bm-1', uri: 'a', line: 1, number: null, preview: '' }
  // A line below 1, a number above 9, a missing number (JSON drops undefined) and an entry that
  // isn't an object.
  const bad = [{ ...good, line: 0 }, { ...good, number: 10 }, { ...good, number: undefined }, null]
  const state = { version: 1, byRoot: { 'C:/Fleet': [...bad, good] } }
  expect(openIn(sharedStorage(state)).shown()).toEqual(['a:1 ●'])
  expect(openIn(sharedStorage({ ...state, version: 2 })).shown()).toEqual([])

  const full = {
    ...sharedStorage(state),
    setItem: () => {
      throw new Error('quota')
    },
  }
  const { at, shown } = openIn(full)
  // This write fails, so from here on the list in memory is used. Reading storage again would lose
  // a:2 at the next toggle.
  at('a:2')
  at('a:3')
  expect(shown()).toEqual(['a:1 ●', 'a:2 ●', 'a:3 ●'])
})

test('the view lists documents by URI, and a number before the plain bookmark of its line', () => {
  const at = (uri: string, line: number, number: number | null): Bookmark => ({
    id: 'bm',
    uri,
    line,
    number,
    preview: '',
  })
  const groups = groupByDocument([at('b/A.xml', 1, null), at('a/X.xml', 4, null), at('a/X.xml', 4, 2)])
  expect([...groups].map(([uri, list]) => [uri, list.map(({ number }) => number)])).toEqual([
    ['a/X.xml', [2, null]],
    ['b/A.xml', [null]],
  ])
})

test('a long preview is truncated', () => {
  expect(previewOf(`  ${'x'.repeat(140)} `)).toBe('x'.repeat(140))
  // The ellipsis counts towards the limit: 139 characters and the ellipsis make 140.
  expect(previewOf('x'.repeat(200))).toBe(`${'x'.repeat(139)}…`)
})
