// Searches that read files. The index yields candidate files; their text confirms each hit and gives its line.
import { anyNameContains, createFileReader } from './candidate-files'
import { type FileVersion, readElementFile } from './element-file'
import { createPositionFinder, type Element } from './element-xml'
import { inOwnModels } from './models'
import type { IndexElementRow, MetadataSearchHit, SourceSearchHit } from './rows'
import { createHit, matchesNameFilters } from './search-hit'
import { canHaveProperties, ownersWithProperties } from './search-properties'
import type { MetadataQuery } from './search-query'
import type { SearchScope } from './search-scope'
import { createSearchTimeout, type SearchTimeout } from './search-timeout'
import { sourceQueries } from './source-queries'
import { readSlice, type SourceSlice } from './source-slices'
import { tokensOf } from './source-tokens'
import { ALWAYS, allOf, type Condition, equalsAny, phrase } from './sql'
import type { Steps } from './steps'
import type { IndexHandle } from './store'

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

/** Returns the relative paths of at most `cap` files whose code has the whole words, or for a list one of its words. */
export function candidateFilesForSourceWord(
  index: IndexHandle,
  words: string | (string | string[])[],
  cap: number,
  models?: string[],
): string[] {
  const query = [words].flat().map((word) => (typeof word === 'string' ? phraseOf(word) : anyWord(word)))
  return filesMatching(index, query.join(' AND '), cap, models)
}

/** The functions whose arguments name a method. */
const METHOD_FUNCTIONS = (
  'methodStr staticMethodStr tableMethodStr tableStaticMethodStr formMethodStr queryMethodStr delegateStr ' +
  'staticDelegateStr identifierStr eventHandler'
).split(' ')
/** In tokens; enough for the widest spacing of `tableStaticMethodStr(Table, method)`. */
const MAX_ARGUMENTS_LENGTH = 12

/** The tokens before the name of a method that is called on an object. The last two stand for unusual gaps. */
const AFTER_OBJECT = [...[tokensOf('.'), tokensOf('next')].map((tokens) => tokens.join(' ')), '$n', '$s']
/** In tokens; enough for the widest spacing of `Type::method`. */
const MAX_QUALIFIER_LENGTH = 5
const BRACKETS = ['(', ' (', '\n(']

export interface MethodCandidates {
  /** Only files that have one of these words, too. */
  words?: string[]
  models?: string[]
  /** Whether it is called on objects, and the types before the "::". By default, nothing needs to precede it. */
  calledOn?: { object: boolean; types: string[] }
}

/**
 * Like `candidateFilesForSourceWord`, for code that names a method. Most files with the word itself can be without a
 * call, because variables and types have the same names as methods.
 */
export function candidateFilesForMethod(
  index: IndexHandle,
  method: string,
  cap: number,
  { words = [], models, calledOn }: MethodCandidates = {},
): string[] {
  const withWords = words.length === 0 ? '' : ` AND ${anyWord(words)}`
  // A phrase that begins with a quotation mark takes several times as long as one that ends with it.
  const inStrings = [`${method}"`, `${method}'`]
  const name = tokensOf(method).join(' ')
  const onObject = AFTER_OBJECT.map((start) => phrase(`${start} ${name}`))
  const types = calledOn?.types ?? []
  // The wrapper of a static method is in a class that names the type, but thousands of others can have the same call.
  const wrapped = types.length > 0 ? [`(${phraseOf(`next ${method}`)} AND ${anyWord(types)})`] : []
  const calls = calledOn
    ? [
        ...wrapped,
        ...(calledOn.object ? onObject : []),
        ...types.slice(0, MAX_ALTERNATIVES).map((type) => near([type, method], MAX_QUALIFIER_LENGTH)),
      ]
    : BRACKETS.map((bracket) => phraseOf(method + bracket))
  const inArguments = METHOD_FUNCTIONS.map((name) => near([name, method], MAX_ARGUMENTS_LENGTH))
  const uses = [...calls, ...inStrings.map(phraseOf), ...inArguments]
  return filesMatching(index, `(${uses.join(' OR ')})${withWords}`, cap, models)
}

/** The methods that return a type which more files mention would take too long to find. */
const MAX_FILES_WITH_TYPE = 500
const MAX_RETURNING_METHODS = 20
/** With more, the two names are so popular that hardly any of the files has one called on the result of the other. */
const MAX_FILES_WITH_CALLS = 500

/**
 * Returns the relative paths of files in the models whose code can call the method on what another one returns, without
 * naming its type: `order.buyer().init()`. Incomplete for popular types and methods.
 */
export function* filesCallingOnResults(
  index: IndexHandle,
  method: string,
  types: string[],
  models: string[],
): Steps<string[]> {
  const files: string[] = []
  for (const other of methodsReturning(index, types)) {
    yield
    const found = filesMatching(
      index,
      near([other, method], MAX_ARGUMENTS_LENGTH),
      MAX_FILES_WITH_CALLS,
      models,
    )
    if (found.length < MAX_FILES_WITH_CALLS) files.push(...found)
  }
  return files
}

/** Returns the names of methods that return one of the types. Calls of the types' own static methods name the type. */
function methodsReturning(index: IndexHandle, types: string[]): string[] {
  if (candidateFilesForSourceWord(index, [types], MAX_FILES_WITH_TYPE).length === MAX_FILES_WITH_TYPE)
    return []
  const returnsType = types.map(() => 'm.signature LIKE ?').join(' OR ')
  return index.db
    .prepare<(string | number)[], string>(
      `SELECT DISTINCT m.name FROM ${SOURCE_TABLES} CROSS JOIN methods m ON m.element_id = e.id
       WHERE source_words MATCH ? AND (${returnsType})
         AND NOT (m.modifiers LIKE '%static%' AND e.name IN (${types.map(() => '?').join()})) LIMIT ?`,
    )
    .pluck()
    .all(anyWord(types), ...types.map((type) => `% ${type} %(%`), ...types, MAX_RETURNING_METHODS)
}

/** Returns the relative paths of at most `cap` files whose code creates an object of one of the classes or has an attribute. */
export function candidateFilesForConstructor(
  index: IndexHandle,
  classes: string[],
  attributes: string[],
  cap: number,
  models?: string[],
): string[] {
  return filesMatching(index, anyWord([...attributes, ...classes.map((name) => `new ${name}`)]), cap, models)
}

/** Each alternative takes time in every file that has one of them. */
const MAX_ALTERNATIVES = 100

function anyWord(words: string[]): string {
  return `(${words.slice(0, MAX_ALTERNATIVES).map(phraseOf).join(' OR ')})`
}

/** In tokens; enough for the widest spacing of `ExtensionOf(formDataFieldStr(Form, DataSource, Field))`. */
const MAX_ATTRIBUTE_LENGTH = 24

/**
 * Returns the relative paths of at most `cap` files whose code has these words in an `ExtensionOf` attribute. A few
 * other files can be among them.
 */
export function candidateFilesForExtensionOf(index: IndexHandle, words: string[], cap: number): string[] {
  return filesMatching(index, near(['ExtensionOf', ...words], MAX_ATTRIBUTE_LENGTH), cap)
}

/** In tokens; enough for a class with ten interfaces. */
const MAX_INTERFACES_LENGTH = 30

/** Returns the relative paths of at most `cap` files whose code has the interface after `implements`, and a few others. */
export function filesImplementing(index: IndexHandle, name: string, cap: number): string[] {
  return filesMatching(index, near(['implements', name], MAX_INTERFACES_LENGTH), cap)
}

/** A full-text query for words with at most that many tokens between them. Unlike a phrase, it ignores spacing. */
function near(words: string[], distance: number): string {
  return `NEAR(${words.map(phraseOf).join(' ')}, ${distance})`
}

function phraseOf(text: string): string {
  return phrase(tokensOf(text).join(' '))
}

function filesMatching({ db }: IndexHandle, query: string, cap: number, models?: string[]): string[] {
  const inModel = models === undefined ? ALWAYS : equalsAny('e.model', models)
  return db
    .prepare<(string | number)[], { file_path: string }>(
      `SELECT DISTINCT file_path FROM ${SOURCE_TABLES} WHERE source_words MATCH ? AND ${inModel.sql} LIMIT ?`,
    )
    .all(query, ...inModel.values, cap)
    .map((row) => row.file_path)
}

export function* searchCode(
  index: IndexHandle,
  { code, names, properties }: MetadataQuery,
  { where, partTypes, timeout }: SearchScope,
): Generator<MetadataSearchHit> {
  if (partTypes && !partTypes.includes('Method')) return
  const withProperties = properties.length > 0 ? allOf([where, canHaveProperties(index, properties)]) : where
  const readIndexed = createFileReader(index, timeout)
  const known = new Map<string, boolean>()
  /** Methods have no properties, so those of their element or of any of its parts count. */
  const hasProperties = (element: IndexElementRow) => {
    if (properties.length === 0) return true
    let has = known.get(element.file_path)
    if (has === undefined) {
      const text = readIndexed(element, (path) => readElementFile(path).text)
      has = text !== null && ownersWithProperties(text, properties).length > 0
      known.set(element.file_path, has)
    }
    return has
  }
  for (const { element, method, line, snippet } of codeMatches(index, code, names, withProperties, timeout)) {
    if ((partTypes && method === null) || !hasProperties(element)) continue
    const part = method === null ? null : { name: method, type: 'Method' }
    yield createHit('code', element, { part, snippet, line })
  }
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
    const condition = allOf([matches, where, ...names.map(anyNameContains)])
    for (const row of matches.isSlow ? slicesWith(index, condition) : slicesOwnFirst(index, condition)) {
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

/** Yields the slices of the developer's own models twice. */
function* slicesOwnFirst(index: IndexHandle, condition: Condition) {
  const { sql, values } = inOwnModels(index)
  // This is checked before each element is looked up.
  const own = { sql: `s.file_id IN (SELECT e.id FROM elements e WHERE ${sql})`, values }
  yield* slicesWith(index, allOf([own, condition]))
  yield* slicesWith(index, condition)
}

function slicesWith({ db }: IndexHandle, { sql, values }: Condition) {
  return db
    .prepare<(string | number)[], IndexElementRow & SourceSlice & FileVersion & { id: number }>(
      `SELECT e.name, e.type, e.model, e.file_path, s.id, start_byte AS start, end_byte AS end, line, size, modified
       FROM ${SOURCE_TABLES} CROSS JOIN source_files f ON f.file_id = e.id WHERE ${sql} ORDER BY source_words.rowid`,
    )
    .iterate(...values)
}
