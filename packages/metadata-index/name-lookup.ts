import { likeContains, phrase } from './sql'
import type { IndexHandle } from './store'

/** The index of names is made of trigrams: substrings of three characters. */
const TRIGRAM_LENGTH = 3
/** Querying more trigrams costs more time than it saves. */
const MAX_TRIGRAMS = 5

/** The names of elements and parts, or the words of the source code. */
type NameTable = 'names' | 'source_names'

/** Iterates over the names in the table that contain the text. There can be very many. */
export function namesContaining(
  db: IndexHandle['db'],
  text: string,
  table: NameTable,
): IterableIterator<string> {
  const index = table === 'names' ? 'name_trigrams' : 'source_name_trigrams'
  const trigrams = trigramQuery(text)
  const source =
    trigrams.length > 0
      ? `${index} CROSS JOIN ${table} n ON n.id = ${index}.rowid WHERE ${index} MATCH ? AND`
      : `${table} n WHERE`
  return db
    .prepare<string[], string>(`SELECT n.name FROM ${source} n.name LIKE ? ESCAPE '\\'`)
    .pluck()
    .iterate(...trigrams, likeContains(text))
}

/** Collects the names, or returns null if there are more than `limit`. */
export function collectUpTo(names: Iterable<string>, limit: number): string[] | null {
  const found: string[] = []
  for (const name of names) {
    if (found.push(name) > limit) return null
  }
  return found
}

/** Returns a full-text query for trigrams of the text as SQL parameters; none if the text is too short. */
function trigramQuery(text: string): string[] {
  if (text.length < TRIGRAM_LENGTH) return []
  const last = text.length - TRIGRAM_LENGTH
  const count = Math.min(MAX_TRIGRAMS, Math.ceil(text.length / TRIGRAM_LENGTH))
  const trigrams = Array.from({ length: count }, (_, number) => {
    const at = count === 1 ? 0 : Math.round((number * last) / (count - 1))
    return phrase(text.slice(at, at + TRIGRAM_LENGTH))
  })
  return [trigrams.join(' ')]
}
