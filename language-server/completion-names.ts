import { likeContains } from '@tarn-forge/metadata-index/sql'
import { RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import { XPP_TYPES } from './members'
import type { WorkspaceIndex } from './workspace'

/** An indexed type. */
export interface CompletionRow {
  name: string
  kind: 'class' | 'table' | 'enum' | 'edt'
  detail: string
}

export const MAX_COMPLETION_NAMES = 50

function kindOf(type: string): CompletionRow['kind'] {
  if (RECORD_TYPES.includes(type)) return 'table'
  return type === 'AxEnum' ? 'enum' : type === 'AxEdt' ? 'edt' : 'class'
}

/**
 * Returns the names of elements, by default of those that are types in X++: names that start with the prefix, then
 * names that contain it, shortest first.
 */
export function completionNames(
  { index }: WorkspaceIndex,
  prefix: string,
  isWanted = (type: string) => XPP_TYPES.includes(type),
): CompletionRow[] {
  const indexed = index.db.prepare<[], string>('SELECT name FROM types WHERE is_part = 0').pluck().all()
  const types = indexed.filter(isWanted).map((type) => `'${type}'`)
  // Without a prefix any names will do, and sorting all of them by length would be too slow.
  const first = `(SELECT * FROM elements WHERE +type IN (${types}) ORDER BY name LIMIT 500)`
  const beginning = [prefix, `${prefix}\u{10ffff}`]
  const rows = select(prefix ? 'elements' : first, 'name BETWEEN ? AND ?', beginning)
  if (prefix && rows.length < MAX_COMPLETION_NAMES) {
    const others = "name LIKE ? ESCAPE '\\' AND name NOT BETWEEN ? AND ?"
    rows.push(...select('elements', others, [likeContains(prefix), ...beginning]))
  }
  return rows.slice(0, MAX_COMPLETION_NAMES).map(({ name, type, model }) => ({
    name,
    kind: kindOf(type),
    detail: `${type.slice(2)} — ${model}`,
  }))

  // The unary "+" makes SQLite use the index on name instead of the unselective one on type.
  function select(source: string, condition: string, values: string[]) {
    return index.db
      .prepare<string[], { name: string; type: string; model: string }>(
        `SELECT name, min(type) AS type, model FROM ${source}
         WHERE ${condition} AND +type IN (${types})
         GROUP BY name ORDER BY length(name), name LIMIT ${MAX_COMPLETION_NAMES}`,
      )
      .all(...values)
  }
}
