import { wordsIn } from './element-file'
import { namesWith } from './names-with'
import { ALWAYS, phrase } from './sql'
import type { IndexHandle } from './store'

/** The beginning of a word must be so long; shorter ones belong to so many words that it takes long. */
const SHORTEST_BEGINNING = 3
/** Words in one query. */
const WORDS_AT_A_TIME = 500
/** When more words than this end like a text begins, nearly every file has one of them. */
const FEW_WORDS = 100

interface Sought {
  words: string[]
  /** The last word may go on. */
  isOpen: boolean
}

/**
 * Queries for the words of the sources. One after the other, they lead to all files that hold the texts, and to
 * others: first to those where the texts are whole words, then to those where they end in the beginning of a word,
 * at last to those where they begin inside of one.
 */
export function* wordQueries({ db }: IndexHandle, texts: string[]): Generator<string> {
  const sought = texts
    .map((text) => ({ words: wordsIn(text), isOpen: /[\p{L}\p{N}_]$/u.test(text) }))
    // What has no word can't be looked up; the files that the other texts lead to are looked through for it.
    .filter(({ words }) => words.length > 0)
  if (sought.length === 0) return
  yield sought.map(({ words }) => phrase(words.join(' '))).join(' AND ')
  if (sought.every(({ words }) => words.join('').length >= SHORTEST_BEGINNING)) {
    yield sought.map(beginning).join(' AND ')
  }

  const { words, isOpen } = sought.reduce((a, b) => (b.words[0]!.length > a.words[0]!.length ? b : a))
  const [first, ...others] = words as [string, ...string[]]
  if (others.length === 0) {
    for (const some of inLists(namesWith(db, first, ALWAYS))) yield some.map(phrase).join(' OR ')
    return
  }
  const ending: string[] = []
  for (const word of namesWith(db, first, { sql: 'names.name LIKE ?', values: [`%${first}`] })) {
    if (ending.push(word) > FEW_WORDS) return yield beginning({ words: others, isOpen })
  }
  for (const word of ending) yield beginning({ words: [word, ...others], isOpen })
}

function beginning({ words, isOpen }: Sought): string {
  return `${phrase(words.join(' '))}${isOpen ? ' *' : ''}`
}

function* inLists(words: Iterable<string>): Generator<string[]> {
  let list: string[] = []
  for (const word of words) {
    if (list.push(word) < WORDS_AT_A_TIME) continue
    yield list
    list = []
  }
  if (list.length > 0) yield list
}
