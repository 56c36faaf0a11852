import { inOwnModels } from './models'
import { collectUpTo, namesContaining } from './name-lookup'
import { normalizeName } from './property-words'
import { ELEMENT_RANK } from './queries'
import type { IndexElementRow, MetadataSearchHit } from './rows'
import { createHit, matchesNameFilters } from './search-hit'
import type { MetadataQuery } from './search-query'
import type { SearchScope } from './search-scope'
import { ALWAYS, allOf, anyOf, beginsWith, type Condition, containsAny, equalsAny, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'

type Db = IndexHandle['db']

/** If more names than this contain a text, a plain scan reaches the hit limit sooner than looking up each name. */
const FEW_NAMES = 2000

interface ElementRow extends IndexElementRow {
  id: number
  line: number | null
}

interface Part {
  name: string
  type: string
  line: number | null
}

/**
 * Yields elements before parts; within each group exact matches, then prefix matches, then the rest. Elements that
 * only contain the text can be thousands of Microsoft's, so the user's own come first among them.
 */
export function* searchNames(
  index: IndexHandle,
  query: MetadataQuery,
  scope: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  const find = createNameFinder(index)
  const names = find.rarestFirst(query.names)
  if (scope.wants !== 'parts') yield* elementsNamed(index, names, scope, limit, find)
  if (scope.wants === 'elements') return
  const seen = new Set<string>()
  for (const [element, { line, ...part }] of candidateParts(index, names, scope, find)) {
    const key = [element.id, line, part.type, part.name].join()
    // "SalesTable insert" finds the method insert of SalesTable: each filter can match either name.
    if (!seen.has(key) && matchesNameFilters(names, element.name, part.name)) {
      yield createHit('element', element, { part, line })
    }
    seen.add(key)
  }
}

function* elementsNamed(
  index: IndexHandle,
  [texts, ...others]: string[][],
  { where }: SearchScope,
  limit: number,
  find: NameFinder,
): Generator<MetadataSearchHit> {
  const conditions = [where, ...others.map((other) => containsAny('e.name', other))]
  const containing = texts ? find.elementNameContains(texts) : ALWAYS
  const steps = texts
    ? [...exactThenPrefix('e.name', texts), allOf([containing, inOwnModels(index)]), containing]
    : [ALWAYS]
  const seen = new Set<number>()
  for (const step of steps) {
    const { sql, values } = allOf([step, ...conditions])
    const elements = index.db
      .prepare<(string | number)[], ElementRow>(
        `SELECT ${ELEMENT_COLUMNS} FROM elements e WHERE ${sql} ORDER BY e.name, ${ELEMENT_RANK} LIMIT ?`,
      )
      .all(...values, limit)
    for (const element of elements) {
      if (!seen.has(element.id)) yield createHit('element', element, { line: element.line })
      seen.add(element.id)
    }
  }
}

/** Yields the parts that may match the name filters, possibly with duplicates. */
function* candidateParts(
  index: IndexHandle,
  [texts, ...others]: string[][],
  { where, wants, partTypes }: SearchScope,
  find: NameFinder,
): Generator<[ElementRow, Part]> {
  const { db } = index
  if (!texts) {
    // "type:table,method" lists every part of these types. Without a part type, no parts are listed.
    if (wants === 'parts') yield* partsOf(db, where, partTypes, ALWAYS)
    return
  }
  const ownFirst = [allOf([where, inOwnModels(index)]), where].map(({ sql, values }) => {
    const having = db.prepare<(string | number)[], ElementRow>(
      `SELECT ${ELEMENT_COLUMNS} FROM property_words w CROSS JOIN elements e ON e.id = w.rowid
       WHERE property_words MATCH ? AND ${sql}`,
    )
    return (name: string) => having.iterate(phrase(`name=${name}`), ...values)
  })
  const named = preparePartQuery(db, partTypes)
  for (const name of find.partNames(texts)) {
    for (const having of ownFirst) {
      for (const element of having(name)) {
        for (const part of named(element, name)) yield [element, part]
      }
    }
  }
  if (!find.areFew(texts)) yield* partsOf(db, where, partTypes, containsAny('p.name', texts))
  if (others.length > 0) {
    const ofElements = allOf([find.elementNameContains(texts), where])
    yield* partsOf(db, ofElements, partTypes, anyOf(others.map((other) => containsAny('p.name', other))))
  }
}

/** Yields the parts that meet `condition`, within the elements that meet `where`. */
function* partsOf(
  db: Db,
  where: Condition,
  partTypes: string[] | null,
  condition: Condition,
): Generator<[ElementRow, Part]> {
  for (const { table, type } of PART_TABLES) {
    const all = allOf([where, condition, ...(partTypes ? [equalsAny(type, partTypes)] : [])])
    const rows = db.prepare<
      (string | number)[],
      ElementRow & { part: string; partType: string; partLine: number | null }
    >(
      `SELECT ${ELEMENT_COLUMNS}, p.name AS part, ${type} AS partType, p.name_line AS partLine
       FROM elements e CROSS JOIN ${table} p ON p.element_id = e.id WHERE ${all.sql} ORDER BY e.name`,
    )
    for (const { part, partType, partLine, ...element } of rows.iterate(...all.values)) {
      yield [element, { name: part, type: partType, line: partLine }]
    }
  }
}

const ELEMENT_COLUMNS = 'e.id, e.name, e.type, e.model, e.file_path, e.name_line AS line'
const PART_TABLES = [
  { table: 'methods', type: "'Method'" },
  { table: 'subelements', type: 'p.type' },
  { table: 'enum_values', type: "'AxEnumValue'" },
]

/** Prepares a lookup of one element's parts by their normalized name. */
function preparePartQuery(db: Db, partTypes: string[] | null) {
  const queries = PART_TABLES.map(({ table, type }) => {
    const { sql, values } = partTypes ? equalsAny(type, partTypes) : ALWAYS
    // A normalized name has "_" for every symbol, which LIKE treats as a wildcard.
    const parts = db.prepare<(string | number)[], Part>(
      `SELECT p.name, ${type} AS type, p.name_line AS line
       FROM ${table} p WHERE p.element_id = ? AND p.name LIKE ? AND ${sql}`,
    )
    return (id: number, name: string) => parts.all(id, name, ...values)
  })
  return ({ id }: ElementRow, name: string) => queries.flatMap((query) => query(id, name))
}

/** The condition for an exact match, followed by one for each text as a prefix. */
function exactThenPrefix(column: string, texts: string[]): Condition[] {
  return [equalsAny(column, texts), ...texts.map((text) => beginsWith(column, text))]
}

type NameFinder = ReturnType<typeof createNameFinder>

/** Looks up the names that contain a text, and caches the result per text. */
function createNameFinder(index: IndexHandle) {
  const found = new Map<string, string[] | null>()
  const lookUp = (text: string) => {
    if (!found.has(text)) found.set(text, fewNamesContaining(index.db, text))
    return found.get(text)!
  }
  const areFew = (texts: string[]) => texts.every((text) => lookUp(normalizeName(text)) !== null)

  return {
    areFew,

    /** Sorts the most selective filter first. */
    rarestFirst(names: string[][]): string[][] {
      if (names.length < 2) return names
      const count = (texts: string[]) =>
        texts.reduce((sum, text) => sum + (lookUp(normalizeName(text))?.length ?? FEW_NAMES), 0)
      return [...names].sort((a, b) => count(a) - count(b))
    },

    elementNameContains(texts: string[]): Condition {
      const hasAllNames = readMeta(index, 'hasAllNames') !== null
      return anyOf(
        texts.map((text) => {
          const names = hasAllNames ? lookUp(text) : null
          return names ? equalsAny('e.name', names) : containsAny('e.name', [text])
        }),
      )
    },

    /** Yields normalized part names: exact matches, prefix matches and, if there are few, substring matches. */
    *partNames(texts: string[]): Generator<string> {
      const normalized = texts.map(normalizeName)
      const seen = new Set<string>()
      for (const name of names(normalized)) {
        if (!seen.has(name)) yield name
        seen.add(name)
      }
    },
  }

  function* names(texts: string[]): Generator<string> {
    yield* texts
    const withPrefix = index.db
      .prepare<string[], string>('SELECT name FROM names WHERE name BETWEEN ? AND ? ORDER BY name')
      .pluck()
    for (const text of texts) {
      // Extension names are stored with their dot, so they still need normalizing.
      for (const name of withPrefix.iterate(...(beginsWith('name', text).values as string[])))
        yield normalizeName(name)
    }
    if (areFew(texts)) yield* texts.flatMap((text) => lookUp(text)!.map(normalizeName))
  }
}

/** Selects the rows of the table `names` that are part names containing the text. */
export function partNameContains(db: Db, text: string): Condition {
  const names = fewNamesContaining(db, normalizeName(text))
  return names ? equalsAny('name', names) : containsAny('name', [normalizeName(text)])
}

/** Returns the sorted names that contain the text, or null if there are too many. */
function fewNamesContaining(db: Db, text: string): string[] | null {
  return collectUpTo(namesContaining(db, text, 'names'), FEW_NAMES)?.sort() ?? null
}
