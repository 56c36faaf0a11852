import { nameInWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit } from './rows'
import type { SearchScope } from './search'
import { areInNames, createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import { ALWAYS, allOf, anyOf, beginsWith, type Condition, equalsOne, holdsOne, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'

type Db = IndexHandle['db']

/** With more names than this, going through them in order finds the first ones sooner than sorting all. */
const FEW_NAMES = 2000

/** The full-text index of names is made of pieces of this length. */
const PIECE_LENGTH = 3

interface ElementRow extends IndexElementRow {
  id: number
  line: number | null
}

/** Elements before parts, and in each group exact names, then those that begin so, then the others. */
export function* searchNames(
  index: IndexHandle,
  query: MetadataQuery,
  scope: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  const names = rarestFirst(index.db, query.names)
  if (scope.wants !== 'parts') yield* elementsNamed(index, names, scope, limit)
  if (scope.wants !== 'elements') yield* partsNamed(index, names, scope)
}

function* elementsNamed(
  index: IndexHandle,
  [texts, ...others]: string[][],
  { where }: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  const conditions = [where, ...others.map((other) => holdsOne('e.name', other))]
  const steps = texts ? [...beginnings('e.name', texts), elementHolds(index, texts)] : [ALWAYS]
  const seen = new Set<number>()
  for (const step of steps) {
    const { sql, values } = allOf([step, ...conditions])
    const elements = index.db
      .prepare<(string | number)[], ElementRow>(
        `${SELECT_ELEMENTS} elements e WHERE ${sql} ORDER BY e.name LIMIT ?`,
      )
      .all(...values, limit)
    for (const element of elements) {
      if (!seen.has(element.id)) yield createHit('element', element, { line: element.line })
      seen.add(element.id)
    }
  }
}

function* partsNamed(
  index: IndexHandle,
  names: string[][],
  scope: SearchScope,
): Generator<MetadataSearchHit> {
  const seen = new Set<string>()
  for (const [element, { line, ...part }] of partsInQuestion(index, names, scope)) {
    const place = `${element.id} ${line}`
    // "SalesTable insert" finds the method insert of SalesTable: each filter may hold in either name.
    if (!seen.has(place) && areInNames(names, element.name, part.name)) {
      yield createHit('element', element, { part, line })
    }
    seen.add(place)
  }
}

interface Part {
  name: string
  type: string
  line: number | null
}

function* partsInQuestion(
  index: IndexHandle,
  [texts, ...others]: string[][],
  { where, wants, partTypes }: SearchScope,
): Generator<[ElementRow, Part]> {
  const { db } = index
  if (!texts) {
    // "type:table,method" asks for each part of these types. Without types there's nothing to go by.
    if (wants === 'parts') yield* partsOf(db, where, partTypes, ALWAYS)
    return
  }
  const isRare = texts.every((text) => rarePieces(db, nameInWord(text)) !== null)
  const having = db.prepare<(string | number)[], ElementRow>(
    `${SELECT_ELEMENTS} property_words w CROSS JOIN elements e ON e.id = w.rowid
     WHERE property_words MATCH ? AND ${where.sql}`,
  )
  // The word has "_" for every sign, and LIKE takes that for any character.
  const named = preparePartQuery(db, partTypes, { sql: 'name LIKE ?', values: [] })
  for (const name of partNames(db, texts, isRare)) {
    for (const element of having.iterate(phrase(`name=${name}`), ...where.values)) {
      for (const part of named(element, name)) yield [element, part]
    }
  }
  // When many names hold the text, parts with such names are soon found wherever one looks.
  if (!isRare) yield* partsOf(db, where, partTypes, holdsOne('name', texts))
  if (others.length > 0) {
    const ofElements = allOf([elementHolds(index, texts), where])
    yield* partsOf(db, ofElements, partTypes, anyOf(others.map((other) => holdsOne('name', other))))
  }
}

/** The parts for which the last condition holds, of elements for which the first does. */
function* partsOf(
  db: Db,
  { sql, values }: Condition,
  partTypes: string[] | null,
  condition: Condition,
): Generator<[ElementRow, Part]> {
  const parts = preparePartQuery(db, partTypes, condition)
  const elements = db.prepare<(string | number)[], ElementRow>(
    `${SELECT_ELEMENTS} elements e WHERE ${sql} ORDER BY e.name`,
  )
  for (const element of elements.iterate(...values)) {
    for (const part of parts(element)) yield [element, part]
  }
}

const SELECT_ELEMENTS = 'SELECT e.id, e.name, e.type, e.model, e.file_path, e.name_line AS line FROM'

/** A query for parts of an element. Values that the condition has question marks for, but lacks, come with each call. */
function preparePartQuery(db: Db, partTypes: string[] | null, condition: Condition) {
  const queries = [
    { table: 'methods', type: "'Method'" },
    { table: 'subelements', type: 'type' },
    { table: 'enum_values', type: "'AxEnumValue'" },
  ].map(({ table, type }) => {
    const { sql, values } = allOf([condition, ...(partTypes ? [equalsOne(type, partTypes)] : [])])
    const parts = db.prepare<(string | number)[], Part>(
      `SELECT name, ${type} AS type, name_line AS line FROM ${table} WHERE element_id = ? AND ${sql}`,
    )
    return (id: number, given: string[]) => parts.all(id, ...given, ...values)
  })
  return ({ id }: ElementRow, ...given: string[]) => queries.flatMap((query) => query(id, given))
}

/** Names of parts that are or begin with one of the texts, and others that hold it, as the words of properties have them. */
function* partNames(db: Db, texts: string[], withOthers: boolean): Generator<string> {
  const inWords = texts.map(nameInWord)
  const seen = new Set(inWords)
  yield* seen
  const others = withOthers ? [anyOf(inWords.map((text) => holdsText(db, text)))] : []
  for (const { sql, values } of [...beginnings('name', inWords), ...others]) {
    const rows = db
      .prepare<(string | number)[], { name: string }>(`SELECT name FROM names WHERE ${sql} ORDER BY name`)
      .iterate(...values)
    for (const row of rows) {
      // Extensions also stand there with the dot of their names.
      const name = nameInWord(row.name)
      if (!seen.has(name)) yield name
      seen.add(name)
    }
  }
}

/** Exactly one of the texts, then each as a beginning. */
function beginnings(column: string, texts: string[]): Condition[] {
  return [equalsOne(column, texts), ...texts.map((text) => beginsWith(column, text))]
}

/** Rows of the table `names` with the text in them, found by its pieces of three letters where that is quicker. */
export function holdsText(db: Db, name: string): Condition {
  const text = nameInWord(name)
  const pieces = rarePieces(db, text)
  const holds = holdsOne('name', [text])
  return pieces === null ? holds : allOf([hasPieces(pieces), holds])
}

/** Elements with one of the texts in their names; these too are among `names` once it is complete. */
export function elementHolds(index: IndexHandle, texts: string[]): Condition {
  if (!readMeta(index, 'hasAllNames')) return holdsOne('e.name', texts)
  return anyOf(
    texts.map((text) => {
      const pieces = rarePieces(index.db, text)
      const holds = holdsOne('e.name', [text])
      if (pieces === null) return holds
      const { sql, values } = allOf([hasPieces(pieces), holdsOne('name', [text])])
      return { sql: `e.name IN (SELECT name FROM names WHERE ${sql})`, values }
    }),
  )
}

function hasPieces(pieces: string): Condition {
  return { sql: 'id IN (SELECT rowid FROM name_pieces WHERE name_pieces MATCH ?)', values: [pieces] }
}

/** The full-text query for names with all pieces of the text; null when it would find many. */
function rarePieces(db: Db, text: string): string | null {
  return countNames(db, text) < FEW_NAMES ? piecesOf(text) : null
}

/** At most `FEW_NAMES`, which is also the answer for texts too short to have a piece. */
function countNames(db: Db, text: string): number {
  if (text.length < PIECE_LENGTH) return FEW_NAMES
  return db
    .prepare<[string, number], number>(
      'SELECT count(*) FROM (SELECT 1 FROM name_pieces WHERE name_pieces MATCH ? LIMIT ?)',
    )
    .pluck()
    .get(piecesOf(text), FEW_NAMES)!
}

function piecesOf(text: string): string {
  const pieces = Array.from({ length: text.length - PIECE_LENGTH + 1 }, (_, at) =>
    text.slice(at, at + PIECE_LENGTH),
  )
  return pieces.map(phrase).join(' ')
}

/** Filters that few names can meet leave the least to look at. */
function rarestFirst(db: Db, names: string[][]): string[][] {
  if (names.length < 2) return names
  const counted = names.map((texts) => ({
    texts,
    count: texts.reduce((sum, text) => sum + countNames(db, nameInWord(text)), 0),
  }))
  return counted.sort((a, b) => a.count - b.count).map(({ texts }) => texts)
}
