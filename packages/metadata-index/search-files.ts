// Searches that look into the files. The index names the files that come into question; their text then decides,
// and tells the place.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { readTextFile, wordsIn } from './element-file'
import { type ElementPart, type OpenElement, readElement } from './element-xml'
import { propertyWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit, SourceSearchHit } from './rows'
import type { SearchScope } from './search'
import { areInNames, createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import { ALWAYS, allOf, anyOf, type Condition, equalsOne, holdsOne, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'
import { wordQueries } from './word-queries'

const DEFAULT_LIMIT = 200
/** Files asked for at a time: the first hits shouldn't wait for a list of all. */
const FILES_AT_A_TIME = 100

/** The places where the text stands in X++, in any letter case; inside of words too. */
export function searchSources(
  index: IndexHandle,
  text: string,
  { limit = DEFAULT_LIMIT, model }: { limit?: number; model?: string } = {},
): SourceSearchHit[] {
  const hits: SourceSearchHit[] = []
  const where = model === undefined ? ALWAYS : equalsOne('e.model', [model])
  for (const { element, method, line, snippet } of codePlaces(index, [text], [], where)) {
    if (hits.length >= limit) break
    hits.push({ methodName: method ?? 'classDeclaration', filePath: element.file_path, line, snippet })
  }
  return hits
}

/** At most `cap` files, relative to the root, whose X++ holds the word, in methods or declarations. */
export function candidateFilesForSourceWord({ db }: IndexHandle, word: string, cap: number): string[] {
  return db
    .prepare<[string, number], { file_path: string }>(
      `SELECT file_path FROM source_words CROSS JOIN elements e ON e.id = source_words.rowid
       WHERE source_words MATCH ? LIMIT ?`,
    )
    .all(phrase(word), cap)
    .map((row) => row.file_path)
}

export function* searchCode(
  index: IndexHandle,
  { code, names }: MetadataQuery,
  { where, partTypes }: SearchScope,
): Generator<MetadataSearchHit> {
  if (partTypes && !partTypes.includes('Method')) return
  if (code.every((text) => wordsIn(text).length === 0)) {
    throw new Error(`code: looks for words, and ${code.join(' ')} has none`)
  }
  for (const { element, method, line, snippet } of codePlaces(index, code, names, where)) {
    if (partTypes && method === null) continue
    const part = method === null ? null : { name: method, type: 'Method' }
    yield createHit('code', element, { part, snippet, line })
  }
}

/** Elements and parts that have all the properties. */
export function* searchProperties(
  index: IndexHandle,
  { properties, names }: MetadataQuery,
  { where, wants, partTypes }: SearchScope,
): Generator<MetadataSearchHit> {
  const words = properties.map(({ name, value }) =>
    value === null ? `${phrase(propertyWord(name, ''))} *` : phrase(propertyWord(name, value)),
  )
  for (const { element, text } of filesWith(index, 'property_words', words.join(' AND '), names, where)) {
    for (const { owner, found } of propertyOwners(text, properties)) {
      if (found.size < properties.length || !areInNames(names, element.name, owner?.name)) continue
      if (owner ? partTypes && !partTypes.includes(owner.type) : wants === 'parts') continue
      const places = [...found.values()]
      const snippet = places.map(({ name, value }) => `${name}=${value}`).join(', ')
      yield createHit('property', element, { part: owner, snippet, line: lineAt(text, places[0]!.at) })
    }
  }
}

interface PropertyPlace {
  name: string
  value: string
  at: number
}

/** For each part with one of the properties (null: the element itself) which of them it has. */
function propertyOwners(
  text: string,
  wanted: MetadataQuery['properties'],
): { owner: ElementPart | null; found: Map<number, PropertyPlace> }[] {
  const places: { holder: OpenElement; index: number; place: PropertyPlace }[] = []
  readElement(text, (name, value, holder, at) => {
    wanted.forEach((property, index) => {
      const isWanted =
        isSame(name, property.name) && (property.value === null || isSame(value, property.value))
      if (isWanted) places.push({ holder, index, place: { name, value, at } })
    })
  })
  const owners = new Map<ElementPart | null, Map<number, PropertyPlace>>()
  for (const { holder, index, place } of places) {
    // Only now has every holder been read to its name.
    let part: OpenElement | null = holder
    while (part && !part.part) part = part.parent
    const owner = part?.part ?? null
    const found = owners.get(owner) ?? new Map()
    if (!found.has(index)) found.set(index, place)
    owners.set(owner, found)
  }
  return [...owners].map(([owner, found]) => ({ owner, found }))
}

interface CodePlace {
  element: IndexElementRow
  /** Null in the declaration. */
  method: string | null
  line: number
  snippet: string
}

/** The first place in each method that holds all the texts. */
function* codePlaces(
  index: IndexHandle,
  texts: string[],
  names: string[][],
  where: Condition,
): Generator<CodePlace> {
  const patterns = texts.map((text) => new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'i'))
  const seen = new Set<string>()
  for (const words of wordQueries(index, texts)) {
    for (const { element, text } of filesWith(index, 'source_words', words, names, where)) {
      if (seen.has(element.file_path)) continue
      seen.add(element.file_path)
      for (const { name, source, start, line } of sourcesIn(text)) {
        const found = patterns.map((pattern) => source.search(pattern))
        if (found.includes(-1) || !areInNames(names, element.name, name)) continue
        const at = found[0]!
        const snippet = source
          .slice(source.lastIndexOf('\n', at) + 1)
          .split('\n', 1)[0]!
          .trim()
        yield { element, method: name, snippet, line: start === null ? line : lineAt(text, start + at) }
      }
    }
  }
}

function sourcesIn(text: string) {
  const element = readElement(text)
  if (!element) return []
  const { declaration, declarationStart, at, methods } = element
  return [
    { name: null, source: declaration ?? '', start: declarationStart, line: at.line },
    ...methods.map(({ name, source, sourceStart, line }) => ({ name, source, start: sourceStart, line })),
  ]
}

/** The elements whose words match, with their files' text. Files that have gone meanwhile are passed over. */
function* filesWith(
  index: IndexHandle,
  table: 'source_words' | 'property_words',
  words: string,
  names: string[][],
  where: Condition,
): Generator<{ element: IndexElementRow; text: string }> {
  const root = readMeta(index, 'startedRoot') ?? ''
  const { sql, values } = allOf([where, ...names.map(isInSomeName)])
  const next = index.db.prepare<(string | number)[], IndexElementRow & { id: number }>(
    `SELECT e.id, e.name, e.type, e.model, e.file_path
     FROM ${table} CROSS JOIN elements e ON e.id = ${table}.rowid
     WHERE ${table} MATCH ? AND ${table}.rowid > ? AND ${sql} ORDER BY ${table}.rowid LIMIT ?`,
  )
  let last = 0
  for (;;) {
    const elements = next.all(words, last, ...values, FILES_AT_A_TIME)
    for (const { id, ...element } of elements) {
      last = id
      try {
        yield { element, text: readTextFile(join(root, element.file_path)).text }
      } catch (error) {
        if (!isMissing(error)) throw error
        if (!existsSync(root)) throw new Error(`the metadata folder ${root} is not there`, { cause: error })
      }
    }
    if (elements.length < FILES_AT_A_TIME) return
  }
}

/** Spares reading files in which neither the element nor a part has the name. */
function isInSomeName(texts: string[]): Condition {
  const inParts = ['methods', 'subelements', 'enum_values'].map((table) => {
    const { sql, values } = holdsOne('name', texts)
    return { sql: `EXISTS (SELECT 1 FROM ${table} WHERE element_id = e.id AND ${sql})`, values }
  })
  return anyOf([holdsOne('e.name', texts), ...inParts])
}

function isSame(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}

function lineAt(text: string, at: number): number {
  let line = 1
  for (let next = text.indexOf('\n'); next !== -1 && next < at; next = text.indexOf('\n', next + 1)) line++
  return line
}
