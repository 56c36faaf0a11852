import { nameInWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit } from './rows'
import type { SearchScope } from './search'
import { areInNames, createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import { ALWAYS, allOf, anyOf, beginsWith, type Condition, equalsOne, holdsOne, phrase } from './sql'
import type { IndexHandle } from './store'

/** With more names than this, going through them in order finds the first ones sooner than sorting all. */
const FEW_NAMES = 2000

/** Elements before parts, and in each group exact names, then those that begin so, then the others. */
export function* searchNames(
  index: IndexHandle,
  query: MetadataQuery,
  scope: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  if (scope.wants !== 'parts') yield* elementsNamed(index, query, scope, limit)
  if (scope.wants !== 'elements') yield* partsNamed(index, query, scope)
}

interface ElementRow extends IndexElementRow {
  id: number
  line: number | null
}

function* elementsNamed(
  { db }: IndexHandle,
  { names: [texts, ...others] }: MetadataQuery,
  { where }: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  const steps = texts ? inRankOrder('e.name', texts, holdsOne('e.name', texts)) : [ALWAYS]
  const seen = new Set<number>()
  for (const step of steps) {
    const { sql, values } = allOf([step, where, ...others.map((other) => holdsOne('e.name', other))])
    const elements = db
      .prepare<(string | number)[], ElementRow>(
        `SELECT id, name, type, model, file_path, name_line AS line FROM elements e
         WHERE ${sql} ORDER BY e.name LIMIT ?`,
      )
      .all(...values, limit)
    for (const element of elements) {
      if (!seen.has(element.id)) yield createHit('element', element, { line: element.line })
      seen.add(element.id)
    }
  }
}

/** The tables that hold parts, and what the type of a part is there. */
const PARTS = [
  { table: 'methods', type: "'Method'" },
  { table: 'subelements', type: 'type' },
  { table: 'enum_values', type: "'AxEnumValue'" },
]

function* partsNamed(
  { db }: IndexHandle,
  { names }: MetadataQuery,
  { where, wants, partTypes }: SearchScope,
): Generator<MetadataSearchHit> {
  if (names.length === 0) {
    // "type:table,method" asks for each part of these types. Without types there's nothing to go by.
    if (wants === 'parts') yield* partsOf(elements('elements e', [where]), [])
    return
  }
  const seen = new Set<string>()
  for (const texts of names) {
    const others = names.filter((other) => other !== texts)
    for (const name of partNames(db, texts)) {
      const having = { sql: 'property_words MATCH ?', values: [phrase(`name=${name}`)] }
      const found = elements('property_words w CROSS JOIN elements e ON e.id = w.rowid', [having, where])
      // The word has "_" for every sign, which LIKE takes for any letter.
      const named = { sql: 'name LIKE ?', values: [name] }
      for (const hit of partsOf(found, [named, holdsOne('name', texts)], others)) {
        const place = `${hit.line} ${hit.filePath}`
        if (!seen.has(place)) yield hit
        seen.add(place)
      }
    }
  }

  function elements(source: string, conditions: Condition[]): Iterable<ElementRow> {
    const { sql, values } = allOf(conditions)
    return db
      .prepare<(string | number)[], ElementRow>(
        `SELECT e.id, e.name, e.type, e.model, e.file_path FROM ${source} WHERE ${sql}`,
      )
      .iterate(...values)
  }

  /** "SalesTable insert" also finds the method insert of SalesTable: `others` may stand in either name. */
  function* partsOf(
    elements: Iterable<ElementRow>,
    conditions: Condition[],
    others: string[][] = [],
  ): Generator<MetadataSearchHit> {
    const ofType = (type: string) => (partTypes ? [equalsOne(type, partTypes)] : [])
    const queries = PARTS.map(({ table, type }) => {
      const { sql, values } = allOf([...conditions, ...ofType(type)])
      const select = db.prepare<(string | number)[], { name: string; type: string; line: number | null }>(
        `SELECT name, ${type} AS type, name_line AS line FROM ${table} WHERE element_id = ? AND ${sql}`,
      )
      return (element: ElementRow) => select.all(element.id, ...values)
    })
    for (const element of elements) {
      for (const query of queries) {
        for (const { line, ...part } of query(element)) {
          if (areInNames(others, element.name, part.name)) yield createHit('element', element, { part, line })
        }
      }
    }
  }
}

/** The names of parts that hold one of the texts, as the words of properties have them. */
function* partNames(db: IndexHandle['db'], texts: string[]): Generator<string> {
  const inWords = texts.map(nameInWord)
  const seen = new Set(inWords)
  yield* seen
  const [, ...others] = inRankOrder('name', inWords, anyOf(inWords.map((text) => holdsText(db, text))))
  for (const { sql, values } of others) {
    const rows = db
      .prepare<(string | number)[], { name: string }>(`SELECT name FROM names WHERE ${sql} ORDER BY name`)
      .iterate(...values)
    for (const { name } of rows) {
      if (!seen.has(name)) yield name
      seen.add(name)
    }
  }
}

function inRankOrder(column: string, texts: string[], others: Condition): Condition[] {
  return [equalsOne(column, texts), ...texts.map((text) => beginsWith(column, text)), others]
}

/** Rows of the table `names` with the text in them, found by its pieces of three letters where that is quicker. */
export function holdsText(db: IndexHandle['db'], name: string): Condition {
  const text = nameInWord(name)
  const holds = holdsOne('name', [text])
  if (text.length < 3) return holds
  const pieces = Array.from({ length: text.length - 2 }, (_, at) => phrase(text.slice(at, at + 3))).join(' ')
  const found = db
    .prepare<[string, number], { names: number }>(
      'SELECT count(*) AS names FROM (SELECT 1 FROM name_pieces WHERE name_pieces MATCH ? LIMIT ?)',
    )
    .get(pieces, FEW_NAMES)!
  return found.names === FEW_NAMES
    ? holds
    : allOf([
        { sql: 'id IN (SELECT rowid FROM name_pieces WHERE name_pieces MATCH ?)', values: [pieces] },
        holds,
      ])
}
