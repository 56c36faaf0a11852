import { findElements } from '@tarn-forge/metadata-index'
import { likeContains } from '@tarn-forge/metadata-index/sql'
import { uniqueByName } from './words'
import type { WorkspaceIndex } from './workspace'

/** An indexed type or member. */
export interface CompletionRow {
  name: string
  kind: 'class' | 'table' | 'enum' | 'edt' | 'method' | 'field'
  detail?: string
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
const MEMBER_OWNER_TYPES = new Set(['AxClass', 'AxTable', 'AxMap'])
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

/** Returns a type's own methods and fields, without duplicates. */
export function completionMembers({ index }: WorkspaceIndex, typeName: string): CompletionRow[] {
  const owners = findElements(index, typeName).filter(({ type }) => MEMBER_OWNER_TYPES.has(type))
  // Tables and forms may keep their declaration as a method of this name.
  const methods = index.db.prepare<[number], { name: string; signature: string | null }>(
    "SELECT name, signature FROM methods WHERE element_id = ? AND name <> 'classDeclaration' ORDER BY name",
  )
  const fields = index.db.prepare<[number], { name: string }>(
    "SELECT name FROM subelements WHERE element_id = ? AND type LIKE '%field%' ORDER BY name",
  )
  const fieldNames = [
    ...owners.flatMap(({ id }) => fields.all(id).map(({ name }) => name)),
    ...owners.flatMap(({ declaration }) => declarationFields(declaration ?? '')),
  ]
  const members: CompletionRow[] = [
    ...owners
      .flatMap(({ id }) => methods.all(id))
      .map(({ name, signature }) => ({
        name,
        kind: 'method' as const,
        ...(signature && { detail: signature }),
      })),
    ...fieldNames.map((name) => ({ name, kind: 'field' as const })),
  ]
  return uniqueByName(members, ({ name }) => name)
}

const FIELD_LINE =
  /^\s*(?:(?:public|private|protected|internal|static|final|readonly)\s+)*[a-z_]\w*(?:\s+\d+)?\s+([a-z_]\w*)\s*;\s*$/i

/** Returns the fields of a class declaration that are declared one per line. */
function declarationFields(declaration: string): string[] {
  return declaration.split('\n').flatMap((line) => FIELD_LINE.exec(line)?.[1] ?? [])
}
