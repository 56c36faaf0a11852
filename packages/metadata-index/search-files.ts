// Searches that read files. The index yields candidate files; their text confirms each hit and gives its line.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type FileVersion, readElementFile } from './element-file'
import {
  createPositionFinder,
  type Element,
  type ElementPart,
  type OpenElement,
  readElement,
} from './element-xml'
import { propertyWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit, SourceSearchHit } from './rows'
import { createHit, matchesNameFilters } from './search-hit'
import type { MetadataQuery } from './search-query'
import type { SearchScope } from './search-scope'
import { createSearchTimeout, type SearchTimeout } from './search-timeout'
import { sourceQueries } from './source-queries'
import { readSlice, type SourceSlice } from './source-slices'
import { tokensOf } from './source-tokens'
import { ALWAYS, allOf, anyOf, type Condition, containsAny, equalsAny, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'

const DEFAULT_LIMIT = 200

/** Joins each row of `source_words` with its slice `s` and its element `e`. */
const SOURCE_TABLES = `source_words CROSS JOIN source_slices s ON s.id = source_words.rowid
  CROSS JOIN elements e ON e.id = s.file_id`

/** Finds the text in X++ source, case-insensitively and also inside words. */
export function searchSources(
  index: IndexHandle,
  text: string,
  { limit = DEFAULT_LIMIT, model }: { limit?: number; model?: string } = {},
): SourceSearchHit[] {
  const hits: SourceSearchHit[] = []
  if (limit <= 0) return hits
  const where = model === undefined ? ALWAYS : equalsAny('e.model', [model])
  const timeout = createSearchTimeout()
  for (const { element, method, line, snippet } of codeMatches(index, [text], [], where, timeout)) {
    timeout.restart()
    hits.push({ methodName: method ?? 'classDeclaration', filePath: element.file_path, line, snippet })
    if (hits.length >= limit) break
  }
  return hits
}

/** Returns the relative paths of at most `cap` files whose code has the whole word, or several words close together. */
export function candidateFilesForSourceWord(
  { db }: IndexHandle,
  words: string | string[],
  cap: number,
  models?: string[],
): string[] {
  const inModel = models === undefined ? ALWAYS : equalsAny('e.model', models)
  const query = [words].flat().map((word) => phrase(tokensOf(word).join(' ')))
  return db
    .prepare<(string | number)[], { file_path: string }>(
      `SELECT DISTINCT file_path FROM ${SOURCE_TABLES} WHERE source_words MATCH ? AND ${inModel.sql} LIMIT ?`,
    )
    .all(query.join(' AND '), ...inModel.values, cap)
    .map((row) => row.file_path)
}

export function* searchCode(
  index: IndexHandle,
  { code, names }: MetadataQuery,
  { where, partTypes, timeout }: SearchScope,
): Generator<MetadataSearchHit> {
  if (partTypes && !partTypes.includes('Method')) return
  for (const { element, method, line, snippet } of codeMatches(index, code, names, where, timeout)) {
    if (partTypes && method === null) continue
    const part = method === null ? null : { name: method, type: 'Method' }
    yield createHit('code', element, { part, snippet, line })
  }
}

/** Elements and parts that have all the properties. */
export function* searchProperties(
  index: IndexHandle,
  { properties, names }: MetadataQuery,
  { where, wants, partTypes, timeout }: SearchScope,
): Generator<MetadataSearchHit> {
  const words = properties.map(({ name, value }) =>
    value === null ? `${phrase(propertyWord(name, ''))} *` : phrase(propertyWord(name, value)),
  )
  const matches = { sql: 'property_words MATCH ?', values: [words.join(' AND ')] }
  const readIndexed = createFileReader(index, timeout)
  const files = filesWithProperties(index, allOf([matches, where, ...names.map(anyNameContains)]))
  for (const element of files) {
    const text = readIndexed(element, (path) => readElementFile(path).text)
    if (text === null) continue
    const positionAt = createPositionFinder(text)
    for (const { owner, found } of propertyOwners(text, properties)) {
      if (found.size < properties.length || !matchesNameFilters(names, element.name, owner?.name)) continue
      if (owner ? partTypes && !partTypes.includes(owner.type) : wants === 'parts') continue
      const matched = [...found.values()]
      const snippet = matched.map(({ name, value }) => `${name}=${value}`).join(', ')
      yield createHit('property', element, { part: owner, snippet, line: positionAt(matched[0]!.at).line })
    }
  }
}

interface PropertyMatch {
  name: string
  value: string
  at: number
}

/** Groups the matching properties by the part that owns them (null for the element itself). */
function propertyOwners(
  text: string,
  wanted: MetadataQuery['properties'],
): { owner: ElementPart | null; found: Map<number, PropertyMatch> }[] {
  const matched: { container: OpenElement; index: number; match: PropertyMatch }[] = []
  readElement(text, (name, value, container, at) => {
    wanted.forEach((property, index) => {
      const isWanted =
        equalsIgnoringCase(name, property.name) &&
        (property.value === null || equalsIgnoringCase(value, property.value))
      if (isWanted) matched.push({ container, index, match: { name, value, at } })
    })
  })
  const owners = new Map<ElementPart | null, Map<number, PropertyMatch>>()
  for (const { container, index, match } of matched) {
    // Owners are resolved after the parse, because a part's `<Name>` can follow its other properties.
    let part: OpenElement | null = container
    while (part && !part.part) part = part.parent
    const owner = part?.part ?? null
    const found = owners.get(owner) ?? new Map()
    if (!found.has(index)) found.set(index, match)
    owners.set(owner, found)
  }
  return [...owners].map(([owner, found]) => ({ owner, found }))
}

interface CodeMatch {
  element: IndexElementRow
  /** Null in the declaration. */
  method: string | null
  line: number
  snippet: string
}

/** Yields the first match in each method that contains all the texts. */
function* codeMatches(
  index: IndexHandle,
  texts: string[],
  names: string[][],
  where: Condition,
  timeout: SearchTimeout,
): Generator<CodeMatch> {
  const patterns = texts.map((text) => new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'i'))
  const readIndexed = createFileReader(index, timeout)
  const seenSlices = new Set<number>()
  const filesReadWhole = new Set<string>()
  for (const matches of sourceQueries(index, texts)) {
    timeout.check()
    for (const row of slicesWith(index, allOf([matches, where, ...names.map(anyNameContains)]))) {
      if (seenSlices.has(row.id) || filesReadWhole.has(row.file_path)) continue
      seenSlices.add(row.id)
      const slice = readIndexed(row, (path) => readSlice(path, row, row))
      if (!slice?.element) continue
      if (slice.isWholeFile) filesReadWhole.add(row.file_path)
      const positionAt = createPositionFinder(slice.text)
      for (const { name, source, start, line } of sourcesOf(slice.element)) {
        const found = patterns.map((pattern) => source.search(pattern))
        if (found.includes(-1) || !matchesNameFilters(names, row.name, name)) continue
        const at = found[0]!
        const lineInSlice = start === null ? line : positionAt(start + at).line
        yield {
          element: row,
          method: name,
          snippet: lineAround(source, at),
          line: slice.firstLine + lineInSlice - 1,
        }
      }
    }
  }
}

function sourcesOf({ declaration, declarationStart, at, methods }: Element) {
  return [
    { name: null, source: declaration ?? '', start: declarationStart, line: at.line },
    ...methods.map(({ name, source, sourceStart, line }) => ({ name, source, start: sourceStart, line })),
  ]
}

function lineAround(source: string, at: number): string {
  const end = source.indexOf('\n', at)
  return source.slice(source.lastIndexOf('\n', at) + 1, end === -1 ? undefined : end).trim()
}

function slicesWith({ db }: IndexHandle, { sql, values }: Condition) {
  return db
    .prepare<(string | number)[], IndexElementRow & SourceSlice & FileVersion & { id: number }>(
      `SELECT e.name, e.type, e.model, e.file_path, s.id, start_byte AS start, end_byte AS end, line, size, modified
       FROM ${SOURCE_TABLES} CROSS JOIN source_files f ON f.file_id = e.id WHERE ${sql} ORDER BY source_words.rowid`,
    )
    .iterate(...values)
}

function filesWithProperties({ db }: IndexHandle, { sql, values }: Condition) {
  return db
    .prepare<(string | number)[], IndexElementRow>(
      `SELECT e.name, e.type, e.model, e.file_path
       FROM property_words CROSS JOIN elements e ON e.id = property_words.rowid
       WHERE ${sql} ORDER BY property_words.rowid`,
    )
    .iterate(...values)
}

/** The reader calls `read` with an element's absolute path, and returns null if the file is missing or unreadable. */
function createFileReader(index: IndexHandle, timeout: SearchTimeout) {
  const root = readMeta(index, 'startedRoot') ?? ''
  return <T>({ file_path }: IndexElementRow, read: (path: string) => T): T | null => {
    timeout.check()
    try {
      return read(join(root, file_path))
    } catch (error) {
      if (existsSync(root)) return null
      throw new Error(`the metadata folder ${root} is not there`, { cause: error })
    }
  }
}

/** Excludes files in which neither the element's name nor a part's name contains one of the texts. */
function anyNameContains(texts: string[]): Condition {
  const inParts = ['methods', 'subelements', 'enum_values'].map((table) => {
    const { sql, values } = containsAny('name', texts)
    return { sql: `EXISTS (SELECT 1 FROM ${table} WHERE element_id = e.id AND ${sql})`, values }
  })
  return anyOf([containsAny('e.name', texts), ...inParts])
}

function equalsIgnoringCase(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
