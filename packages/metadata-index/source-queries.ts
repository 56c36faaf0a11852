import { collectUpTo, namesContaining } from './name-lookup'
import { isSymbolToken, tokensOf } from './source-tokens'
import { ALWAYS, phrase } from './sql'
import type { IndexHandle } from './store'

/** Each step of an OR query visits all its alternatives, so longer lists of words are split into several queries. */
const MAX_ALTERNATIVES = 200

/**
 * Yields full-text queries on `source_words` that together match every file containing all the texts. The best
 * matches come first: whole words, then matches that end inside a word, then those that also start inside one.
 */
export function* sourceQueries({ db }: IndexHandle, texts: string[]): Generator<string> {
  const tokenized = texts.map(tokensOf).filter((tokens) => tokens.length > 0)
  if (tokenized.length === 0) return
  const words = tokenized.flatMap((tokens) => (isSingleWord(tokens) ? [tokens[0]!] : []))
  const phrases = tokenized.filter((tokens) => !isSingleWord(tokens))
  const openPhrases = phrases.map(openPhrase)
  // The two queries are the same for a text that starts and ends with a symbol.
  yield* new Set([
    and([...words.map(phrase), ...phrases.map((tokens) => phrase(tokens.join(' ')))]),
    and([...words.map((word) => `${phrase(word)}*`), ...openPhrases]),
  ])
  if (words.length === 0) return

  // Tokens can't find the middle of a word, so the words that contain it are looked up in the table `names`.
  const [longest, ...others] = words.sort((a, b) => b.length - a.length)
  const otherQueries = others.flatMap((word) => {
    const containing = collectUpTo(namesContaining(db, word, ALWAYS), MAX_ALTERNATIVES)
    return containing ? [or([word, ...containing].map(phrase))] : []
  })
  for (const containing of inChunks(namesContaining(db, longest!, ALWAYS), MAX_ALTERNATIVES)) {
    yield and([or(containing.map(phrase)), ...otherQueries, ...openPhrases])
  }
}

function isSingleWord(tokens: string[]): boolean {
  return tokens.length === 2 && !isSymbolToken(tokens[0]!)
}

/** A phrase query in which the first word may be the end of a longer word, and the last word the start of one. */
function openPhrase(tokens: string[]): string {
  const terms = tokens.map(phrase)
  if (!isSymbolToken(tokens[0]!)) terms.splice(0, 2, `${terms[1]}*`)
  if (!isSymbolToken(tokens.at(-1)!)) terms.splice(-2, 2, `${terms.at(-2)}*`)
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

const and = (queries: string[]) => queries.join(' AND ')
const or = (queries: string[]) => `(${queries.join(' OR ')})`
