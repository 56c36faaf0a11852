/** A piece of a WHERE clause with the values for its question marks. */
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

export function equalsOne(column: string, values: string[]): Condition {
  return { sql: `${column} IN (${values.map(() => '?').join(', ')})`, values }
}

/** The column holds one of the texts, in any letter case. */
export function holdsOne(column: string, texts: string[]): Condition {
  return anyOf(texts.map((text) => ({ sql: `${column} LIKE ? ESCAPE '\\'`, values: [likeContains(text)] })))
}

export function beginsWith(column: string, text: string): Condition {
  return { sql: `${column} BETWEEN ? AND ?`, values: [text, `${text}\u{10ffff}`] }
}

/** A LIKE pattern for texts that hold this one; use it with `ESCAPE '\'`. */
export function likeContains(text: string): string {
  return `%${text.replace(/[\\%_]/g, '\\$&')}%`
}

/** A phrase for a full-text query: whatever the text holds, it isn't taken for an operator. */
export function phrase(text: string): string {
  // The text of a query ends at a zero character.
  return `"${text.replaceAll('"', '""').replaceAll('\0', ' ')}"`
}

function join(conditions: Condition[], operator: string): Condition {
  if (conditions.length === 0) return ALWAYS
  return {
    sql: `(${conditions.map(({ sql }) => sql).join(operator)})`,
    values: conditions.flatMap(({ values }) => values),
  }
}
