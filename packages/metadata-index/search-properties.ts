import { canHaveChild } from '@tarn-forge/xml-metadata/child-order'
import { anyNameContains, createFileReader } from './candidate-files'
import { readElementFile } from './element-file'
import { createPositionFinder, type ElementPart, type OpenElement, readElement } from './element-xml'
import { inOwnModels } from './models'
import { propertyWord } from './property-words'
import type { IndexElementRow, MetadataSearchHit } from './rows'
import { createHit, matchesNameFilters } from './search-hit'
import type { MetadataQuery } from './search-query'
import type { SearchScope } from './search-scope'
import { allOf, anyOf, type Condition, equalsAny, phrase } from './sql'
import type { IndexHandle } from './store'

type Properties = MetadataQuery['properties']

/** Elements and parts that have all the properties. */
export function* searchProperties(
  index: IndexHandle,
  { properties, names }: MetadataQuery,
  { where, wants, partTypes, timeout }: SearchScope,
): Generator<MetadataSearchHit> {
  const readIndexed = createFileReader(index, timeout)
  const condition = allOf([
    where,
    canHaveProperties(index, properties, partTypes),
    ...names.map(anyNameContains),
  ])
  for (const element of elementsWhere(index, condition, properties)) {
    const text = readIndexed(element, (path) => readElementFile(path).text)
    if (text === null) continue
    for (const { owner, found } of ownersWithProperties(text, properties, partTypes)) {
      if (!matchesNameFilters(names, element.name, owner?.name)) continue
      if (owner ? partTypes && !partTypes.includes(owner.type) : wants === 'parts') continue
      const snippet = found.map(({ name, value }) => `${name}=${value}`).join(', ')
      yield createHit('property', element, { part: owner, snippet, line: found[0]!.line })
    }
  }
}

/** A condition on the table alias `elements e` that excludes most files without the properties. */
export function canHaveProperties(
  { db }: IndexHandle,
  properties: Properties,
  partTypes: string[] | null = null,
): Condition {
  return allOf(
    properties.map(({ name, value }) => {
      const word = value === null ? `${phrase(propertyWord(name, ''))} *` : phrase(propertyWord(name, value))
      const hasWord = withWord(word)
      if (value !== '') return hasWord
      // The platform doesn't write empty properties, so files without the property match as well.
      if (partTypes) {
        const { sql, values } = equalsAny('type', partTypes)
        return { sql: `EXISTS (SELECT 1 FROM subelements WHERE element_id = e.id AND ${sql})`, values }
      }
      const types = db.prepare<[], string>('SELECT name FROM types WHERE is_part = 0').pluck().all()
      return anyOf([
        hasWord,
        equalsAny(
          'e.type',
          types.filter((type) => canHaveChild(type, name)),
        ),
      ])
    }),
  )
}

function withWord(word: string): Condition {
  return { sql: 'e.id IN (SELECT rowid FROM property_words WHERE property_words MATCH ?)', values: [word] }
}

/**
 * Yields the elements that meet the condition, those of the developer's own models first, and among them those that
 * surely lack the empty properties.
 */
function* elementsWhere(index: IndexHandle, condition: Condition, properties: Properties) {
  const own = inOwnModels(index)
  yield* elementsInOrder(index, allOf([condition, own]), properties)
  yield* elementsInOrder(index, allOf([condition, { ...own, sql: `NOT ${own.sql}` }]), properties)
}

function* elementsInOrder({ db }: IndexHandle, condition: Condition, properties: Properties) {
  const empty = properties.flatMap(({ name, value }) =>
    value === '' ? withWord(`${phrase(propertyWord(name, ''))} *`) : [],
  )
  const steps = empty.length === 0 ? [''] : ['AND NOT', 'AND']
  for (const step of steps) {
    const { sql, values } = step === '' ? { sql: '', values: [] } : anyOf(empty)
    yield* db
      .prepare<(string | number)[], IndexElementRow>(
        `SELECT name, type, model, file_path FROM elements e WHERE ${condition.sql} ${step} ${sql} ORDER BY e.id`,
      )
      .iterate(...condition.values, ...values)
  }
}

interface PropertyMatch {
  name: string
  value: string
  /** Counted from 1. For a missing property, that of its owner's name. */
  line: number
}

/**
 * Returns the parts that have all the properties (null for the element itself), with the matches. An empty property
 * can also be missing: in the element itself, and in parts of the given types.
 */
export function ownersWithProperties(
  text: string,
  wanted: Properties,
  partTypes: string[] | null = null,
): { owner: ElementPart | null; found: PropertyMatch[] }[] {
  const read: { container: OpenElement; index: number; match: PropertyMatch; isWanted: boolean }[] = []
  const positionAt = createPositionFinder(text)
  const element = readElement(text, (name, value, container, at) => {
    wanted.forEach((property, index) => {
      if (!equalsIgnoringCase(name, property.name)) return
      const isWanted = property.value === null || equalsIgnoringCase(value, property.value)
      read.push({ container, index, match: { name, value, line: positionAt(at).line }, isWanted })
    })
  })
  const owners = new Map<ElementPart | null, (PropertyMatch | 'other' | undefined)[]>()
  for (const { container, index, match, isWanted } of read) {
    // Owners are resolved after the parse, because a part's `<Name>` can follow its other properties.
    let part: OpenElement | null = container
    while (part && !part.part) part = part.parent
    const owner = part?.part ?? null
    const found = owners.get(owner) ?? []
    if (isWanted && typeof found[index] !== 'object') found[index] = match
    else found[index] ??= 'other'
    owners.set(owner, found)
  }
  if (element && wanted.some(({ value }) => value === '')) {
    const parts = element.parts.filter(({ type }) => partTypes?.includes(type))
    for (const owner of [null, ...parts]) {
      const { type, at } = owner ?? element
      const found = owners.get(owner) ?? []
      wanted.forEach(({ name, value }, index) => {
        if (value !== '' || !canHaveChild(type, name)) return
        found[index] ??= { name, value, line: at.line }
      })
      owners.set(owner, found)
    }
  }
  return [...owners].flatMap(([owner, found]) => {
    const matches = wanted.flatMap((_, index) => (typeof found[index] === 'object' ? found[index] : []))
    return matches.length === wanted.length ? { owner, found: matches } : []
  })
}

function equalsIgnoringCase(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase()
}
