import { type Condition, likeContains, phrase } from './sql'
import type { IndexHandle } from './store'

/** The full-text index of names is made of pieces of this length. */
const PIECE_LENGTH = 3
/** More pieces of a text would cost more than they leave out. */
const MAX_PIECES = 5

/** Rows of the table `names` that are names of elements and their parts. */
export const IS_PART: Condition = { sql: 'is_part', values: [] }

/** The names in the table `names` that hold a text. One after the other, since there may be very many. */
export function namesWith(
  db: IndexHandle['db'],
  text: string,
  { sql, values }: Condition,
): IterableIterator<string> {
  const pieces = piecesOf(text)
  const source =
    pieces.length > 0
      ? 'name_pieces CROSS JOIN names ON names.id = name_pieces.rowid WHERE name_pieces MATCH ? AND'
      : 'names WHERE'
  return db
    .prepare<(string | number)[], string>(
      `SELECT names.name FROM ${source} names.name LIKE ? ESCAPE '\\' AND ${sql}`,
    )
    .pluck()
    .iterate(...pieces, likeContains(text), ...values)
}

/** All names when there are no more than the limit, else null. */
export function few(names: Iterable<string>, limit: number): string[] | null {
  const found: string[] = []
  for (const name of names) {
    if (found.push(name) > limit) return null
  }
  return found
}

/** A full-text query for the names with pieces of the text; none when it is too short. */
function piecesOf(text: string): string[] {
  if (text.length < PIECE_LENGTH) return []
  const last = text.length - PIECE_LENGTH
  const count = Math.min(MAX_PIECES, Math.ceil(text.length / PIECE_LENGTH))
  const pieces = Array.from({ length: count }, (_, piece) => {
    const at = count === 1 ? 0 : Math.round((piece * last) / (count - 1))
    return phrase(text.slice(at, at + PIECE_LENGTH))
  })
  return [pieces.join(' ')]
}
