import type { MetadataQuery } from './search-query'
import { createSearchTimeout, type SearchTimeout } from './search-timeout'
import { ALWAYS, allOf, type Condition, equalsAny } from './sql'
import type { IndexHandle } from './store'

/** The restrictions from the `type:` and `model:` filters. */
export interface SearchScope {
  /** A condition on the table alias `elements e`. */
  where: Condition
  /**
   * `type:table` selects elements and `type:table,method` selects parts. Without a type filter, both are searched.
   */
  wants: 'elements' | 'parts' | 'both'
  /** Types of parts; null for all. */
  partTypes: string[] | null
  timeout: SearchTimeout
}

/** Returns null if the `type:` filter matches no known type. */
export function readScope({ db }: IndexHandle, { types, models }: MetadataQuery): SearchScope | null {
  const known = db.prepare<[], KnownType>('SELECT name, is_part AS isPart FROM types').all()
  const selected = types.flatMap((word) => typesOf(word, known))
  if (types.length > 0 && selected.length === 0) return null
  const elementTypes = selected.filter(({ isPart }) => !isPart).map(({ name }) => name)
  const partTypes = selected.filter(({ isPart }) => isPart).map(({ name }) => name)
  const conditions = elementTypes.length > 0 ? [equalsAny('e.type', elementTypes)] : []
  if (models.length > 0) {
    const displayed = equalsAny('display_name', models)
    const rows = db
      .prepare<(string | number)[], { name: string }>(`SELECT name FROM models WHERE ${displayed.sql}`)
      .all(...displayed.values)
    conditions.push(equalsAny('e.model', [...models, ...rows.map(({ name }) => name)]))
  }
  return {
    where: conditions.length > 0 ? allOf(conditions) : ALWAYS,
    wants: partTypes.length > 0 ? 'parts' : elementTypes.length > 0 ? 'elements' : 'both',
    partTypes: partTypes.length > 0 ? partTypes : null,
    timeout: createSearchTimeout(),
  }
}

interface KnownType {
  name: string
  isPart: 0 | 1
}

/** `table` and `AxTable` mean tables, `method` or `field` parts, and `menuitem` menu items of every kind. */
function typesOf(word: string, known: KnownType[]): KnownType[] {
  const wanted = shortType(word)
  const find = (isPart: 0 | 1, matches: (type: string) => boolean) =>
    known.filter((type) => type.isPart === isPart && matches(shortType(type.name)))
  const exact = find(0, (type) => type === wanted)
  if (exact.length > 0) return exact
  const parts = find(1, (type) => type.endsWith(wanted))
  return parts.length > 0 ? parts : find(0, (type) => type.includes(wanted))
}

/** Results name their types in words, such as "form extension". */
function shortType(type: string): string {
  return type.toLowerCase().replace(/^ax|\s+/g, '')
}
