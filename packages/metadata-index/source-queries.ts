import { collectUpTo, namesContaining } from './name-lookup'
import { isSymbolToken, tokensOf } from './source-tokens'
import { allOf, type Condition, phrase } from './sql'
import type { IndexHandle } from './store'

/** Each step of an OR query visits all its alternatives, so longer lists of words are split into several queries. */
const MAX_ALTERNATIVES = 200
/** Reading this many slices is much faster than a prefix query on a common letter. */
const MAX_SAMPLED_SLICES = 1000

export interface SourceQuery extends Condition {
  /** Finding all matches takes long: a phrase may start or end inside a word. */
  isSlow?: boolean
}

/**
 * Yields conditions on `source_words` that together match every file containing all the texts. The best
 * matches come first: whole words, then matches that end inside a word, then those that also start inside one.
 */
export function* sourceQueries({ db }: IndexHandle, texts: string[]): Generator<SourceQuery> {
  const tokenized = texts.map(tokensOf).filter((tokens) => tokens.length > 0)
  if (tokenized.length === 0) return
  const words = tokenized.flatMap((tokens) => (isSingleWord(tokens) ? tokens.slice(0, 1) : []))
  const phrases = tokenized.filter((tokens) => !isSingleWord(tokens))
  yield matchesAll([...words.map(phrase), ...phrases.map((tokens) => phrase(tokens.join(' ')))])

  const isSlow = phrases.length > 0
  const wordPrefixes = words.map((word) => `${phrase(word)}*`)
  let openPhrases = phrases.map(openPhrase)
  // A prefix query on one letter merges the entries of a large part of all words. Without that letter, the
  // candidates are often few, or the first of them already give enough hits.
  const shortened = phrases.map(withoutEdgeLetters).map(openPhrase)
  if (shortened.join() !== openPhrases.join()) {
    const { sample, isComplete } = firstSlices(db, matchesAll([...wordPrefixes, ...shortened]))
    if (isComplete) openPhrases = shortened
    else yield { ...sample, isSlow }
  }
  // A text that starts and ends with a symbol has no inexact matches.
  if (tokenized.some((tokens) => startsWithWord(tokens) || endsWithWord(tokens))) {
    yield { ...matchesAll([...wordPrefixes, ...openPhrases]), isSlow }
  }
  if (words.length === 0) return

  // Tokens can't find the middle of a word, so the words that contain it are looked up in the table `source_names`.
  const [longest, ...others] = words.sort((a, b) => b.length - a.length)
  const otherQueries = others.flatMap((word) => {
    const containing = collectUpTo(namesContaining(db, word, 'source_names'), MAX_ALTERNATIVES)
    return containing ? [or([word, ...containing].map(phrase))] : []
  })
  for (const containing of inChunks(namesContaining(db, longest!, 'source_names'), MAX_ALTERNATIVES)) {
    yield { ...matchesAll([or(containing.map(phrase)), ...otherQueries, ...openPhrases]), isSlow }
  }
}

function matchesAll(queries: string[]): Condition {
  return { sql: 'source_words MATCH ?', values: [queries.join(' AND ')] }
}

/** Limits a condition to its first slices. `isComplete` is true if it has no others. */
function firstSlices(
  db: IndexHandle['db'],
  condition: Condition,
): { sample: Condition; isComplete: boolean } {
  const firstExcluded = db
    .prepare<(string | number)[], number>(
      `SELECT rowid FROM source_words WHERE ${condition.sql} ORDER BY rowid LIMIT 1 OFFSET ?`,
    )
    .pluck()
    .get(...condition.values, MAX_SAMPLED_SLICES)
  if (firstExcluded === undefined) return { sample: condition, isComplete: true }
  return {
    sample: allOf([condition, { sql: 'source_words.rowid < ?', values: [firstExcluded] }]),
    isComplete: false,
  }
}

/** Drops a one-character word from either end of a phrase, provided that a phrase with a word remains. */
function withoutEdgeLetters(tokens: string[]): string[] {
  const trimmed = tokens.slice(isLetter(tokens[0]) ? 2 : 0, isLetter(tokens.at(-2)) ? -2 : undefined)
  return trimmed.every(isSymbolToken) || isSingleWord(trimmed) ? tokens : trimmed
}

function isLetter(token: string | undefined): boolean {
  return token?.length === 1 && !isSymbolToken(token)
}

function isSingleWord(tokens: string[]): boolean {
  return tokens.length === 2 && startsWithWord(tokens)
}

function startsWithWord([first]: string[]): boolean {
  return first !== undefined && !isSymbolToken(first)
}

function endsWithWord(tokens: string[]): boolean {
  return startsWithWord(tokens.slice(-1))
}

/** A phrase query in which the first word may be the end of a longer word, and the last word the start of one. */
function openPhrase(tokens: string[]): string {
  const terms = tokens.map(phrase)
  if (startsWithWord(tokens)) terms.splice(0, 2, `${terms[1]}*`)
  if (endsWithWord(tokens)) terms.splice(-2, 2, `${terms.at(-2)}*`)
  return terms.join(' + ')
}

function* inChunks<T>(items: Iterable<T>, size: number): Generator<T[]> {
  let chunk: T[] = []
  for (const item of items) {
    if (chunk.push(item) < size) continue
    yield chunk
    chunk = []
  }
  if (chunk.length > 0) yield chunk
}

const or = (queries: string[]) => `(${queries.join(' OR ')})`
