import { parseJson } from '@tarn-forge/common/parse-json'
import { truncate } from '@tarn-forge/common/truncate'
import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'

/** A bookmarked line, optionally with a number from 0 to 9. */
export interface Bookmark {
  id: string
  uri: string
  /** Starts at 1. */
  line: number
  number: number | null
  /** The line's text, trimmed and truncated. */
  preview: string
}

export type MarkedLine = Pick<Bookmark, 'uri' | 'line' | 'preview'>

/** The bookmarks of each workspace folder, in the order in which they were made. */
export type BookmarksByRoot = Readonly<Record<string, readonly Bookmark[]>>

const STATE_VERSION = 1
const PREVIEW_MAX = 140

/** Parses the stored state, skipping invalid bookmarks. Invalid JSON or another version gives no bookmarks. */
export function parseBookmarks(text: string | null): BookmarksByRoot {
  const state = parseJson(text)
  if (!isRecord(state) || state.version !== STATE_VERSION || !isRecord(state.byRoot)) return {}
  const roots = Object.entries(state.byRoot).map(([root, list]): [string, Bookmark[]] => [
    root,
    Array.isArray(list) ? list.filter(isBookmark) : [],
  ])
  return Object.fromEntries(roots.filter(([, list]) => list.length > 0))
}

export function serializeBookmarks(byRoot: BookmarksByRoot): string {
  const roots = Object.entries(byRoot).filter(([, list]) => list.length > 0)
  return JSON.stringify({ version: STATE_VERSION, byRoot: Object.fromEntries(roots) })
}

/** Toggles the plain bookmark of a line, leaving its numbered bookmarks alone. */
export function togglePlain(list: readonly Bookmark[], marked: MarkedLine): Bookmark[] {
  const others = list.filter((bookmark) => bookmark.number !== null || !isOnLine(bookmark, marked))
  return others.length < list.length ? others : [...others, newBookmark(marked, null)]
}

/** Toggles a numbered bookmark. Each number is unique in the workspace and replaces the line's plain bookmark. */
export function toggleNumbered(list: readonly Bookmark[], marked: MarkedLine, number: number): Bookmark[] {
  const others = list.filter((bookmark) => bookmark.number !== number)
  if (list.some((bookmark) => bookmark.number === number && isOnLine(bookmark, marked))) return others
  return [
    ...others.filter((bookmark) => bookmark.number !== null || !isOnLine(bookmark, marked)),
    newBookmark(marked, number),
  ]
}

/** Groups by URI and sorts by line. On the same line, numbered bookmarks come before the plain one. */
export function groupByDocument(list: readonly Bookmark[]): Map<string, Bookmark[]> {
  const groups = new Map<string, Bookmark[]>()
  for (const uri of list.map((bookmark) => bookmark.uri).sort()) groups.set(uri, [])
  const sortKey = ({ line, number }: Bookmark) => line * 100 + (number ?? 99)
  for (const bookmark of list.toSorted((a, b) => sortKey(a) - sortKey(b)))
    groups.get(bookmark.uri)?.push(bookmark)
  return groups
}

export function previewOf(lineText: string): string {
  return truncate(lineText.trim(), PREVIEW_MAX)
}

const isOnLine = (bookmark: Bookmark, { uri, line }: MarkedLine) =>
  bookmark.uri === uri && bookmark.line === line

let sequence = 0

function newBookmark(marked: MarkedLine, number: number | null): Bookmark {
  sequence++
  return { id: `bm-${Date.now().toString(36)}-${sequence.toString(36)}`, ...marked, number }
}

function isBookmark(value: unknown): value is Bookmark {
  if (!isRecord(value)) return false
  const { id, uri, line, number, preview } = value
  const isWithin = (count: unknown, min: number, max: number) =>
    Number.isInteger(count) && Number(count) >= min && Number(count) <= max
  return (
    isNonEmptyString(id) &&
    isNonEmptyString(uri) &&
    isWithin(line, 1, Number.MAX_SAFE_INTEGER) &&
    (number === null || isWithin(number, 0, 9)) &&
    typeof preview === 'string'
  )
}
