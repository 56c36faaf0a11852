// Searches that look into the files. The index names the files that come into question; their text then decides,
// and tells the place.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { readElementFile, wordsIn } from './element-file'
import { type ElementPart, type OpenElement, readElement } from './element-xml'
import { createPatience, type Patience } from './patience'
import { propertyWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit, SourceSearchHit } from './rows'
import type { SearchScope } from './search'
import { areInNames, createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import { ALWAYS, allOf, anyOf, type Condition, equalsOne, holdsOne, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'
import { wordQueries } from './word-queries'

const DEFAULT_LIMIT = 200

/** The places where the text stands in X++, in any letter case; inside of words too. */
export function searchSources(
  index: IndexHandle,
  text: string,
  { limit = DEFAULT_LIMIT, model }: { limit?: number; model?: string } = {},
): SourceSearchHit[] {
  const hits: SourceSearchHit[] = []
  const where = model === undefined ? ALWAYS : equalsOne('e.model', [model])
  const patience = createPatience()
  for (const { element, method, line, snippet } of codePlaces(index, [text], [], where, patience)) {
    if (hits.length >= limit) break
    patience.renew()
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
  { where, partTypes, patience }: SearchScope,
): Generator<MetadataSearchHit> {
  if (partTypes && !partTypes.includes('Method')) return
  if (code.every((text) => wordsIn(text).length === 0)) {
    throw new Error(`code: looks for words, and ${code.join(' ')} has none`)
  }
  for (const { element, method, line, snippet } of codePlaces(index, code, names, where, patience)) {
    if (partTypes && method === null) continue
    const part = method === null ? null : { name: method, type: 'Method' }
    yield createHit('code', element, { part, snippet, line })
  }
}

/** Elements and parts that have all the properties. */
export function* searchProperties(
  index: IndexHandle,
  { properties, names }: MetadataQuery,
  { where, wants, partTypes, patience }: SearchScope,
): Generator<MetadataSearchHit> {
  const words = properties.map(({ name, value }) =>
    value === null ? `${phrase(propertyWord(name, ''))} *` : phrase(propertyWord(name, value)),
  )
  const matches = { sql: 'property_words MATCH ?', values: [words.join(' AND ')] }
  const files = filesWith(index, 'property_words', allOf([matches, where, ...names.map(isInSomeName)]))
  for (const element of files) {
    const text = readIndexed(index, element, patience)
    if (text === null) continue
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
  patience: Patience,
): Generator<CodePlace> {
  const patterns = texts.map((text) => new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'i'))
  const seen = new Set<string>()
  for (const matches of wordQueries(index, texts)) {
    const files = filesWith(index, 'source_words', allOf([matches, where, ...names.map(isInSomeName)]))
    for (const element of files) {
      if (seen.has(element.file_path)) continue
      seen.add(element.file_path)
      const text = readIndexed(index, element, patience)
      if (text === null) continue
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

/** The elements with words in the table for which the condition holds, one after the other: there may be very many. */
function filesWith(
  { db }: IndexHandle,
  table: 'source_words' | 'property_words',
  { sql, values }: Condition,
): IterableIterator<IndexElementRow> {
  return db
    .prepare<(string | number)[], IndexElementRow>(
      `SELECT e.name, e.type, e.model, e.file_path
       FROM ${table} CROSS JOIN elements e ON e.id = ${table}.rowid WHERE ${sql} ORDER BY ${table}.rowid`,
    )
    .iterate(...values)
}

/** Null when the file has gone meanwhile, or can't be read. */
function readIndexed(index: IndexHandle, { file_path }: IndexElementRow, patience: Patience): string | null {
  patience.check()
  const root = readMeta(index, 'startedRoot') ?? ''
  try {
    return readElementFile(join(root, file_path)).text
  } catch (error) {
    if (existsSync(root)) return null
    throw new Error(`the metadata folder ${root} is not there`, { cause: error })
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
