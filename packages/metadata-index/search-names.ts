import type { IndexElementRow, MetadataSearchHit } from './rows'
import type { SearchScope } from './search'
import { createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import {
  ALWAYS,
  allOf,
  anyOf,
  beginsWith,
  type Condition,
  equalsOne,
  holdsOne,
  likeContains,
  phrase,
} from './sql'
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

interface PartRow extends ElementRow {
  part: string
  partType: string
}

/** The tables that hold parts, and what the type of a part is there. */
const PARTS = [
  { table: 'methods', type: "'Method'" },
  { table: 'subelements', type: 'p.type' },
  { table: 'enum_values', type: "'AxEnumValue'" },
]

function* partsNamed(
  { db }: IndexHandle,
  { names }: MetadataQuery,
  { where, wants, partTypes }: SearchScope,
): Generator<MetadataSearchHit> {
  if (names.length === 0) {
    // "type:table,method": each part of these types. Without types there's nothing to go by.
    if (wants === 'parts') yield* select('elements e CROSS JOIN $parts p ON p.element_id = e.id', [])
    return
  }
  const seen = new Set<string>()
  for (const texts of names) {
    // "SalesTable insert" also finds the method insert of SalesTable: each text may stand in either name.
    const others = names
      .filter((other) => other !== texts)
      .map((other) => anyOf([holdsOne('p.name', other), holdsOne('e.name', other)]))
    for (const name of partNames(db, texts)) {
      const conditions = [equalsOne('p.name', [name]), ...others]
      for (const hit of select('$parts p CROSS JOIN elements e ON e.id = p.element_id', conditions)) {
        const place = `${hit.line} ${hit.filePath}`
        if (!seen.has(place)) yield hit
        seen.add(place)
      }
    }
  }

  function* select(source: string, conditions: Condition[]): Generator<MetadataSearchHit> {
    for (const { table, type } of PARTS) {
      const ofType = partTypes ? [equalsOne(type, partTypes)] : []
      const { sql, values } = allOf([...conditions, where, ...ofType])
      const rows = db
        .prepare<(string | number)[], PartRow>(
          `SELECT e.id, e.name, e.type, e.model, e.file_path,
             p.name AS part, ${type} AS partType, p.name_line AS line
           FROM ${source.replace('$parts', table)} WHERE ${sql}`,
        )
        .iterate(...values)
      for (const row of rows) {
        yield createHit('element', row, { part: { name: row.part, type: row.partType }, line: row.line })
      }
    }
  }
}

/** The names of parts that hold one of the texts. */
function* partNames(db: IndexHandle['db'], texts: string[]): Generator<string> {
  const seen = new Set<string>()
  for (const { sql, values } of inRankOrder('name', texts, anyOf(texts.map((text) => holdsText(db, text))))) {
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

/** Names with the text in them, found by its pieces of three letters where that is quicker. */
export function holdsText(db: IndexHandle['db'], text: string): Condition {
  const holds: Condition = { sql: "name LIKE ? ESCAPE '\\'", values: [likeContains(text)] }
  if (text.length < 3) return holds
  const pieces = Array.from({ length: text.length - 2 }, (_, at) => phrase(text.slice(at, at + 3))).join(' ')
  const found = db
    .prepare<[string, number], { names: number }>(
      'SELECT count(*) AS names FROM (SELECT 1 FROM name_pieces WHERE name_pieces MATCH ? LIMIT ?)',
    )
    .get(pieces, FEW_NAMES)!
  if (found.names === FEW_NAMES) return holds
  // Names that came after the last look at all names have no pieces yet.
  const byPieces: Condition = {
    sql: `(id IN (SELECT rowid FROM name_pieces WHERE name_pieces MATCH ?)
      OR id > (SELECT coalesce(max(CAST(value AS INTEGER)), 0) FROM meta WHERE key = 'searchableNames'))`,
    values: [pieces],
  }
  return allOf([byPieces, holds])
}
