import { wordsIn } from './element-file'
import { collectUpTo, namesContaining } from './name-lookup'
import { ALWAYS, type Condition, phrase } from './sql'
import type { IndexHandle } from './store'

/** The beginning of a word must be so long; shorter ones belong to so many words that it takes long. */
const SHORTEST_BEGINNING = 3
/** When more words than this hold the text, nearly every file has one of them. */
const FEW_WORDS = 1000
/** The same for words that end like a longer text begins; each is looked up with the rest of the text. */
const FEW_ENDINGS = 100

interface Sought {
  words: string[]
  /** The last word may go on. */
  isOpen: boolean
}

/**
 * Conditions on the words of the sources. One after the other, they lead to all files that hold the texts, and to
 * others: first to those where the texts are whole words, then to those where they end in the beginning of a word,
 * at last to those where they begin inside of one.
 */
export function* wordQueries({ db }: IndexHandle, texts: string[]): Generator<Condition> {
  const sought = texts
    .map((text) => ({ words: wordsIn(text), isOpen: /[\p{L}\p{N}_]$/u.test(text) }))
    // What has no word can't be looked up; the files that the other texts lead to are looked through for it.
    .filter(({ words }) => words.length > 0)
  if (sought.length === 0) return
  yield matches(sought.map(({ words }) => phrase(words.join(' '))).join(' AND '))
  if (sought.every(({ words }) => words.join('').length >= SHORTEST_BEGINNING)) {
    yield matches(sought.map(withPrefix).join(' AND '))
  }

  const { words, isOpen } = sought.reduce((a, b) => (b.words[0]!.length > a.words[0]!.length ? b : a))
  const [first, ...others] = words as [string, ...string[]]
  if (others.length === 0) {
    const holding = collectUpTo(namesContaining(db, first, ALWAYS), FEW_WORDS)
    if (!holding) yield ALWAYS
    else if (holding.length > 0) yield matches(holding.map(phrase).join(' OR '))
    return
  }
  const ending = collectUpTo(
    namesContaining(db, first, { sql: 'names.name LIKE ?', values: [`%${first}`] }),
    FEW_ENDINGS,
  )
  if (ending) for (const word of ending) yield matches(withPrefix({ words: [word, ...others], isOpen }))
  else yield matches(withPrefix({ words: others, isOpen }))
}

function matches(query: string): Condition {
  return { sql: 'source_words MATCH ?', values: [query] }
}

function withPrefix({ words, isOpen }: Sought): string {
  return `${phrase(words.join(' '))}${isOpen ? ' *' : ''}`
}
