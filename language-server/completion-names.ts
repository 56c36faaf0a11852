import { likeContains } from '@tarn-forge/metadata-index/sql'
import type { WorkspaceIndex } from './workspace'

/** An indexed type. */
export interface CompletionRow {
  name: string
  kind: 'class' | 'table' | 'enum' | 'edt'
  detail: string
}

export const MAX_COMPLETION_NAMES = 50

const COMPLETION_NAME_KIND = {
  AxClass: 'class',
  AxTable: 'table',
  AxEnum: 'enum',
  AxEdt: 'edt',
  AxMap: 'table',
  AxView: 'table',
} satisfies Record<string, CompletionRow['kind']>
const COMPLETION_NAME_TYPES = Object.keys(COMPLETION_NAME_KIND).map((type) => `'${type}'`)
/** Without a prefix any names will do, and sorting all of them by length would be too slow. */
const FIRST_NAMES = '(SELECT * FROM elements ORDER BY name LIMIT 500)'

/** Returns type names: those that start with the prefix, then those that contain it, shortest first. */
export function completionNames({ index }: WorkspaceIndex, prefix: string): CompletionRow[] {
  const beginning = [prefix, `${prefix}\u{10ffff}`]
  const rows = select(prefix ? 'elements' : FIRST_NAMES, 'name BETWEEN ? AND ?', beginning)
  if (prefix && rows.length < MAX_COMPLETION_NAMES) {
    const others = "name LIKE ? ESCAPE '\\' AND name NOT BETWEEN ? AND ?"
    rows.push(...select('elements', others, [likeContains(prefix), ...beginning]))
  }
  return rows.slice(0, MAX_COMPLETION_NAMES).map(({ name, type, model }) => ({
    name,
    kind: COMPLETION_NAME_KIND[type],
    detail: `${type.slice(2)} — ${model}`,
  }))

  // The unary "+" makes SQLite use the index on name instead of the unselective one on type.
  function select(source: string, condition: string, values: string[]) {
    return index.db
      .prepare<string[], { name: string; type: keyof typeof COMPLETION_NAME_KIND; model: string }>(
        `SELECT name, min(type) AS type, model FROM ${source}
         WHERE ${condition} AND +type IN (${COMPLETION_NAME_TYPES})
         GROUP BY name ORDER BY length(name), name LIMIT ${MAX_COMPLETION_NAMES}`,
      )
      .all(...values)
  }
}
