import { few, IS_PART, namesWith } from './names-with'
import { nameInWord } from './property-words'
import { TYPE_RANK } from './queries'
import type { IndexElementRow, MetadataSearchHit } from './rows'
import type { SearchScope } from './search'
import { areInNames, createHit } from './search-hit'
import type { MetadataQuery } from './search-query'
import { ALWAYS, allOf, anyOf, beginsWith, type Condition, equalsOne, holdsOne, phrase } from './sql'
import { type IndexHandle, readMeta } from './store'

type Db = IndexHandle['db']

/** When more names than this hold a text, one finds some of them soon without looking for all. */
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

/** Elements before parts, and in each group exact names, then those that begin so, then the others. */
export function* searchNames(
  index: IndexHandle,
  query: MetadataQuery,
  scope: SearchScope,
  limit: number,
): Generator<MetadataSearchHit> {
  const find = createNameFinder(index)
  const names = find.rarestFirst(query.names)
  if (scope.wants !== 'parts') yield* elementsNamed(index.db, names, scope, limit, find)
  if (scope.wants === 'elements') return
  const seen = new Set<string>()
  for (const [element, { line, ...part }] of partsInQuestion(index.db, names, scope, find)) {
    const place = [element.id, line, part.type, part.name].join()
    // "SalesTable insert" finds the method insert of SalesTable: each filter may hold in either name.
    if (!seen.has(place) && areInNames(names, element.name, part.name)) {
      yield createHit('element', element, { part, line })
    }
    seen.add(place)
  }
}

function* elementsNamed(
  db: Db,
  [texts, ...others]: string[][],
  { where }: SearchScope,
  limit: number,
  find: NameFinder,
): Generator<MetadataSearchHit> {
  const conditions = [where, ...others.map((other) => holdsOne('e.name', other))]
  const steps = texts ? [...beginnings('e.name', texts), find.elementHolds(texts)] : [ALWAYS]
  const seen = new Set<number>()
  for (const step of steps) {
    const { sql, values } = allOf([step, ...conditions])
    const elements = db
      .prepare<(string | number)[], ElementRow>(
        `SELECT ${ELEMENT_COLUMNS} FROM elements e WHERE ${sql} ORDER BY e.name, ${TYPE_RANK} LIMIT ?`,
      )
      .all(...values, limit)
    for (const element of elements) {
      if (!seen.has(element.id)) yield createHit('element', element, { line: element.line })
      seen.add(element.id)
    }
  }
}

/** All parts that come into question, more than once where there are several ways to them. */
function* partsInQuestion(
  db: Db,
  [texts, ...others]: string[][],
  { where, wants, partTypes }: SearchScope,
  find: NameFinder,
): Generator<[ElementRow, Part]> {
  if (!texts) {
    // "type:table,method" asks for each part of these types. Without types there's nothing to go by.
    if (wants === 'parts') yield* partsOf(db, where, partTypes, ALWAYS)
    return
  }
  const having = db.prepare<(string | number)[], ElementRow>(
    `SELECT ${ELEMENT_COLUMNS} FROM property_words w CROSS JOIN elements e ON e.id = w.rowid
     WHERE property_words MATCH ? AND ${where.sql}`,
  )
  const named = preparePartQuery(db, partTypes)
  for (const name of find.partNames(texts)) {
    for (const element of having.iterate(phrase(`name=${name}`), ...where.values)) {
      for (const part of named(element, name)) yield [element, part]
    }
  }
  if (!find.areFew(texts)) yield* partsOf(db, where, partTypes, holdsOne('p.name', texts))
  if (others.length > 0) {
    const ofElements = allOf([find.elementHolds(texts), where])
    yield* partsOf(db, ofElements, partTypes, anyOf(others.map((other) => holdsOne('p.name', other))))
  }
}

/** The parts for which the last condition holds, of elements for which the first does. */
function* partsOf(
  db: Db,
  where: Condition,
  partTypes: string[] | null,
  condition: Condition,
): Generator<[ElementRow, Part]> {
  for (const { table, type } of PART_TABLES) {
    const all = allOf([where, condition, ...(partTypes ? [equalsOne(type, partTypes)] : [])])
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

/** Asks for the parts of one element by their name in the words of its properties. */
function preparePartQuery(db: Db, partTypes: string[] | null) {
  const queries = PART_TABLES.map(({ table, type }) => {
    const { sql, values } = partTypes ? equalsOne(type, partTypes) : ALWAYS
    // The word has "_" for every sign, and LIKE takes that for any character.
    const parts = db.prepare<(string | number)[], Part>(
      `SELECT p.name, ${type} AS type, p.name_line AS line
       FROM ${table} p WHERE p.element_id = ? AND p.name LIKE ? AND ${sql}`,
    )
    return (id: number, name: string) => parts.all(id, name, ...values)
  })
  return ({ id }: ElementRow, name: string) => queries.flatMap((query) => query(id, name))
}

/** Exactly one of the texts, then each as a beginning. */
function beginnings(column: string, texts: string[]): Condition[] {
  return [equalsOne(column, texts), ...texts.map((text) => beginsWith(column, text))]
}

type NameFinder = ReturnType<typeof createNameFinder>

/** Looks up which names hold a text, for each text once. */
function createNameFinder(index: IndexHandle) {
  const found = new Map<string, string[] | null>()
  const few = (text: string) => {
    if (!found.has(text)) found.set(text, fewNamesWith(index.db, text))
    return found.get(text)!
  }
  const areFew = (texts: string[]) => texts.every((text) => few(nameInWord(text)) !== null)

  return {
    areFew,

    /** Filters that few names meet leave the least to look at. */
    rarestFirst(names: string[][]): string[][] {
      if (names.length < 2) return names
      const count = (texts: string[]) =>
        texts.reduce((sum, text) => sum + (few(nameInWord(text))?.length ?? FEW_NAMES), 0)
      return [...names].sort((a, b) => count(a) - count(b))
    },

    elementHolds(texts: string[]): Condition {
      const hasAllNames = readMeta(index, 'hasAllNames') !== null
      return anyOf(
        texts.map((text) => {
          const names = hasAllNames ? few(text) : null
          return names ? equalsOne('e.name', names) : holdsOne('e.name', [text])
        }),
      )
    },

    /**
     * The names of parts as the words of properties have them: those that are one of the texts, those that begin
     * so and, where they are few, those that hold one.
     */
    *partNames(texts: string[]): Generator<string> {
      const inWords = texts.map(nameInWord)
      const seen = new Set<string>()
      for (const name of names(inWords)) {
        if (!seen.has(name)) yield name
        seen.add(name)
      }
    },
  }

  function* names(texts: string[]): Generator<string> {
    yield* texts
    const beginning = index.db
      .prepare<string[], string>(
        'SELECT name FROM names WHERE name BETWEEN ? AND ? AND is_part ORDER BY name',
      )
      .pluck()
    for (const text of texts) {
      // Extensions also stand there with the dot of their names.
      for (const name of beginning.iterate(...(beginsWith('name', text).values as string[])))
        yield nameInWord(name)
    }
    if (areFew(texts)) yield* texts.flatMap((text) => few(text)!.map(nameInWord))
  }
}

/** Rows of the table `names` that are parts with the text in their names. */
export function holdsText(db: Db, text: string): Condition {
  const names = fewNamesWith(db, nameInWord(text))
  return names ? equalsOne('name', names) : allOf([IS_PART, holdsOne('name', [nameInWord(text)])])
}

/** The names that hold a text, in order; null when they are many. */
function fewNamesWith(db: Db, text: string): string[] | null {
  return few(namesWith(db, text, IS_PART), FEW_NAMES)?.sort() ?? null
}
