import { sameName } from '@tarn-forge/common/model-rules'
import { inOwnModels } from './models'
import type {
  DiscoveredTestClass,
  DiscoveredTestMethod,
  ElementDelegate,
  ElementFilter,
  ElementQuery,
  EventHandlerHit,
  EventHandlerQuery,
  FoundElement,
  FoundMethod,
  IndexElementRow,
  ModelTypeCount,
  NameQuery,
  SuggestedName,
} from './rows'
import { allOf, type Condition, containsAny, equalsAny, likeContains } from './sql'
import type { IndexHandle } from './store'
import { isAbstractClass, isTestMethodName, parseParameters } from './xpp-header'

type TestClassRow = Omit<DiscoveredTestClass, 'methods'> & { id: number; declaration: string | null }

const DEFAULT_LIMIT = 1000
const DEFAULT_HANDLERS = 200
const MAX_TEST_CLASSES = 2000
const MAX_SUGGESTIONS = 200

/** An element's file has its name. Orders copies of the file, which hold an element of the same name, last. */
export const COPIES_LAST = "substr(file_path, -length(name) - 5) <> ('/' || name || '.xml') COLLATE NOCASE"

/** Orders elements with the same name: classes and tables come before forms and menu items, and copies last. */
export const ELEMENT_RANK = `${COPIES_LAST}, CASE type WHEN 'AxClass' THEN 1 WHEN 'AxTable' THEN 2 WHEN 'AxEnum' THEN 3 WHEN 'AxEdt' THEN 4
  WHEN 'AxView' THEN 5 WHEN 'AxQuery' THEN 6 WHEN 'AxMap' THEN 7 ELSE 8 END`

export function listModelTypes({ db }: IndexHandle): ModelTypeCount[] {
  return db
    .prepare<[], ModelTypeCount>(
      'SELECT model, type, count(*) AS count FROM elements GROUP BY model, type ORDER BY model, type',
    )
    .all()
}

/** Elements by name; with a search text, those of exactly that name come first, then those that begin with it. */
export function listElements({ db }: IndexHandle, filter: ElementFilter = {}): IndexElementRow[] {
  const { model, preferredModel, type, search, limit = DEFAULT_LIMIT, offset = 0 } = filter
  const conditions: string[] = []
  const values: Record<string, string | number> = {}
  if (model !== undefined) {
    conditions.push('model = @model')
    values.model = model
  }
  if (type !== undefined) {
    conditions.push('type = @type')
    values.type = type
  }
  const select = (extra: string[], order: string, page: Record<string, string | number>) => {
    const where = [...conditions, ...extra]
    return db
      .prepare<[Record<string, string | number>], IndexElementRow>(
        `SELECT name, type, model, file_path FROM elements
         ${where.length > 0 ? `WHERE ${where.join(' AND ')}` : ''} ORDER BY ${order} LIMIT @limit OFFSET @offset`,
      )
      .all({ ...values, offset: 0, ...page })
  }
  if (!search) return select([], 'name', { limit, offset })

  const order = preferredModel === undefined ? ELEMENT_RANK : `model = @preferredModel DESC, ${ELEMENT_RANK}`
  const preferred = preferredModel !== undefined && { preferredModel }
  const found = select(['name = @search'], order, { ...preferred, search, limit: -1 })
  const end = offset + limit
  // Two queries can stop at the limit, while one that sorts by the kind of match would read all matches.
  const begins = 'name BETWEEN @search AND @last'
  const range = { search, last: `${search}\u{10ffff}` }
  if (found.length < end)
    found.push(
      ...select([begins, 'name <> @search'], `name, ${COPIES_LAST}`, { ...range, limit: end - found.length }),
    )
  if (found.length < end) {
    const contains = "name LIKE @pattern ESCAPE '\\'"
    const page = { ...range, pattern: likeContains(search), limit: end - found.length }
    found.push(...select([contains, `NOT ${begins}`], `name, ${COPIES_LAST}`, page))
  }
  return found.slice(offset, end)
}

/** The elements of exactly this name, in any letter case. */
export function findElements({ db }: IndexHandle, name: string): FoundElement[] {
  return db
    .prepare<[string], FoundElement>(
      `SELECT id, name, type, model, file_path, declaration, name_line, name_column
       FROM elements WHERE name = ? ORDER BY ${ELEMENT_RANK}`,
    )
    .all(name)
}

/** Returns the best match for each query, or null. Uses only the index of names, whatever the size of the model. */
export function lookupElements({ db }: IndexHandle, queries: ElementQuery[]): (IndexElementRow | null)[] {
  const select = db.prepare<[Record<string, string | null>], IndexElementRow>(
    `SELECT name, type, model, file_path FROM elements
     WHERE name = @name AND (@type IS NULL OR type = @type) AND (@model IS NULL OR model = @model)
     ORDER BY ${ELEMENT_RANK} LIMIT 1`,
  )
  return queries.map(({ name, type = null, model = null }) => select.get({ name, type, model }) ?? null)
}

const MEMBER_SOURCES = {
  field: { table: 'subelements', where: "m.type LIKE '%Field%' AND m.type NOT LIKE '%FieldGroup%'" },
  method: { table: 'methods', where: '1' },
  delegate: { table: 'methods', where: "modifiers LIKE '%delegate%'" },
}

/** The names that contain the search text, those that begin with it first. */
export function suggestNames({ db }: IndexHandle, query: NameQuery): SuggestedName[] {
  const { types = [], of, member = 'field', search = '', byType = false } = query
  const conditions: Condition[] = search ? [containsAny('m.name', [search])] : []
  let source = 'elements m'
  let detail = 'model'
  if (of === undefined) {
    if (types.length > 0) conditions.push(equalsAny('m.type', [...types]))
  } else {
    const { table, where } = MEMBER_SOURCES[member]
    source = `elements e JOIN ${table} m ON element_id = e.id`
    detail = 'e.name'
    conditions.push({ sql: 'e.name = ?', values: [of] }, { sql: where, values: [] })
  }
  const { sql, values } = allOf(conditions)
  const type = byType && of === undefined ? 'm.type' : 'NULL'
  return db
    .prepare<(string | number)[], SuggestedName>(
      `SELECT m.name, ${type} AS type, min(${detail}) AS detail FROM ${source} WHERE ${sql}
       GROUP BY m.name${type === 'NULL' ? '' : `, ${type}`}
       ORDER BY m.name LIKE ? ESCAPE '\\' DESC, m.name, instr(?, ${type}) LIMIT ${MAX_SUGGESTIONS}`,
    )
    .all(...values, likeContains(search).slice(1), types.join(' '))
}

/** The methods of exactly this name, in any letter case. Common names have tens of thousands. */
export function findMethods({ db }: IndexHandle, name: string, limit = -1): FoundMethod[] {
  return db
    .prepare<[string, number], FoundMethod>(
      `SELECT m.name, signature, modifiers, line, m.name_line, m.name_column,
         element_id, e.name AS element_name, type AS element_type, model, file_path
       FROM methods m JOIN elements e ON e.id = element_id WHERE m.name = ? LIMIT ?`,
    )
    .all(name, limit)
}

export interface DerivedClass {
  name: string
  file_path: string
  /** Whether it declares the method itself. */
  declares: number
}

/**
 * Returns the classes that inherit the method from one of the types. With `nearest`, those below a class that declares
 * the method itself are left out.
 */
export function derivedClasses(
  { db }: IndexHandle,
  types: string[],
  method: string,
  { nearest = false } = {},
): DerivedClass[] {
  return db
    .prepare<[string, string, number], DerivedClass>(
      `WITH RECURSIVE derived (name, file_path, declares) AS (
         SELECT value, NULL, 0 FROM json_each(?)
         UNION
         SELECT e.name, e.file_path, EXISTS (SELECT 1 FROM methods WHERE element_id = e.id AND methods.name = ?)
         FROM derived d CROSS JOIN elements e ON e.base_class = d.name WHERE d.declares = 0 OR NOT ?
       ) SELECT * FROM derived WHERE file_path IS NOT NULL`,
    )
    .all(JSON.stringify(types), method, Number(nearest))
}

/** The delegates declared by elements with this name, which handlers can subscribe to. */
export function listElementDelegates({ db }: IndexHandle, elementName: string): ElementDelegate[] {
  return db
    .prepare<[string], { name: string; signature: string; modifiers: string }>(
      `SELECT m.name, coalesce(signature, '') AS signature, modifiers FROM elements e JOIN methods m ON element_id = e.id
       WHERE e.name = ? AND modifiers LIKE '%delegate%' ORDER BY m.name`,
    )
    .all(elementName)
    .map(({ name, signature, modifiers }) => ({
      name,
      isStatic: /\bstatic\b/i.test(modifiers),
      signature,
      params: parseParameters(signature),
    }))
}

export function findEventHandlers({ db }: IndexHandle, query: EventHandlerQuery): EventHandlerHit[] {
  const { attribute, target, event = null, subTarget = null, limit = DEFAULT_HANDLERS } = query
  return db
    .prepare<[Record<string, string | number | null>], EventHandlerHit>(
      `SELECT method AS methodName, file_path AS filePath, h.line
       FROM event_handlers h JOIN elements e ON e.id = element_id
       WHERE target = @target AND attribute = @attribute
         AND (@event IS NULL OR event = @event) AND (@subTarget IS NULL OR sub_target = @subTarget)
       ORDER BY file_path, h.ordinal LIMIT @limit`,
    )
    .all({ attribute, target, event, subTarget, limit })
}

/**
 * Returns test classes with their own and their inherited test methods, except abstract ones, which can't be run.
 * Those in the developer's own models come first. `truncated` is true if there are more classes than the limit.
 */
export function discoverTests(
  index: IndexHandle,
  { model, limit = MAX_TEST_CLASSES }: { model?: string; limit?: number } = {},
): { classes: DiscoveredTestClass[]; truncated: boolean } {
  const { db } = index
  const own = inOwnModels(index)
  const classes = db
    .prepare<(string | number)[], TestClassRow>(
      `WITH RECURSIVE tests (id, name) AS (
         SELECT id, name FROM elements WHERE base_class = 'SysTestCase'
         UNION SELECT e.id, e.name FROM tests JOIN elements e ON e.base_class = tests.name
       )
       SELECT e.id, e.model, e.name, e.file_path AS filePath, e.base_class AS baseClass, declaration
       -- CROSS JOIN fixes the join order. Otherwise SQLite scans all elements by model to avoid sorting.
       FROM tests CROSS JOIN elements e USING (id) ORDER BY ${own.sql} DESC, e.model, e.name`,
    )
    .all(...own.values)
  const methodsOf = db.prepare<[number], { name: string; line: number | null; is_test: number }>(
    'SELECT name, line, is_test FROM methods WHERE element_id = ? ORDER BY ordinal',
  )
  const classesByName = new Map(classes.map((testClass) => [testClass.name.toLowerCase(), testClass]))
  const found: DiscoveredTestClass[] = []
  for (const testClass of classes) {
    if (model !== undefined && !sameName(testClass.model, model)) continue
    if (isAbstractClass(testClass.declaration ?? '')) continue
    const methods = testMethodsOf(testClass)
    if (methods.length === 0) continue
    if (found.length === limit) return { classes: found, truncated: true }
    const { id: _id, declaration: _declaration, ...row } = testClass
    found.push({ ...row, methods })
  }
  return { classes: found, truncated: false }

  /** An override replaces the inherited method, and is a test if that is one. */
  function testMethodsOf(testClass: TestClassRow) {
    const methods = new Map<string, DiscoveredTestMethod & { isTest: boolean }>()
    const visited = new Set<TestClassRow>()
    let declaring: TestClassRow | undefined = testClass
    while (declaring && !visited.has(declaring)) {
      visited.add(declaring)
      for (const { name, line, is_test } of methodsOf.all(declaring.id)) {
        const viaAttribute = is_test === 1
        const isTest = viaAttribute || isTestMethodName(name)
        const override = methods.get(name.toLowerCase())
        if (!override) {
          const inherited = declaring === testClass ? {} : { filePath: declaring.filePath }
          methods.set(name.toLowerCase(), { name, line, viaAttribute, ...inherited, isTest })
        } else if (isTest && !override.isTest) Object.assign(override, { viaAttribute, isTest })
      }
      declaring = classesByName.get(declaring.baseClass.toLowerCase())
    }
    return [...methods.values()]
      .filter(({ isTest }) => isTest)
      .map(({ isTest: _isTest, ...method }) => method)
  }
}
