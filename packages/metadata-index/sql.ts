/** A fragment of a WHERE clause with its bound parameters. */
export interface Condition {
  sql: string
  values: (string | number)[]
}

export const ALWAYS: Condition = { sql: '1', values: [] }

export function allOf(conditions: Condition[]): Condition {
  return join(conditions, ' AND ')
}

export function anyOf(conditions: Condition[]): Condition {
  return join(conditions, ' OR ')
}

export function equalsAny(column: string, values: string[]): Condition {
  return { sql: `${column} IN (${values.map(() => '?').join(', ')})`, values }
}

/** The column contains one of the texts, ignoring case. */
export function containsAny(column: string, texts: string[]): Condition {
  return anyOf(texts.map((text) => ({ sql: `${column} LIKE ? ESCAPE '\\'`, values: [likeContains(text)] })))
}

export function beginsWith(column: string, text: string): Condition {
  return { sql: `${column} BETWEEN ? AND ?`, values: [text, `${text}\u{10ffff}`] }
}

/** A LIKE pattern that matches the text as a substring. Use it with `ESCAPE '\'`. */
export function likeContains(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`
}

/** Quotes text for a full-text query, so that none of it is parsed as an operator. */
export function phrase(text: string): string {
  // SQLite would truncate the query at a NUL character.
  return `"${text.replaceAll('"', '""').replaceAll('\0', ' ')}"`
}

function join(conditions: Condition[], operator: string): Condition {
  if (conditions.length === 0) return ALWAYS
  return {
    sql: `(${conditions.map(({ sql }) => sql).join(operator)})`,
    values: conditions.flatMap(({ values }) => values),
  }
}
