import type { CommandSpec } from '../commands/command-registry'

type Rankable = Pick<CommandSpec, 'id' | 'title' | 'category'>

/** The category of the editor's own actions. They come last among equal scores: "undo" isn't "Cursor Undo". */
export const EDITOR_CATEGORY = 'Editor'

/** The bonus for the most recently run command. Each older one gets one point less. */
const RECENT_COMMAND_BOOST = 50
/** Prefers "New CoC Method Wrapper" for "coc" to "Change All Occurrences", which has the letters at word starts. */
const WHOLE_WORD_BOOST = 30
const CATEGORY_SCORE_WEIGHT = 0.5
const ID_SCORE_WEIGHT = 0.25

const MATCH_POINTS = 1
const WORD_START_POINTS = 8
const ADJACENT_POINTS = 5

const { compare } = new Intl.Collator()

/**
 * Returns up to `limit` commands that fuzzy-match the query, best match first.
 * An empty query matches all commands, with the recently run ones first.
 */
export function rankCommands<T extends Rankable>(
  commands: readonly T[],
  query: string,
  recentIds: readonly string[],
  limit = Number.POSITIVE_INFINITY,
): T[] {
  const recent = new Map(recentIds.map((id, index) => [id, index]))
  if (!query.trim()) {
    const recencyOf = ({ id }: T) => recent.get(id) ?? recentIds.length
    return sortedPrefix(commands, limit, (a, b) => {
      return (
        recencyOf(a) - recencyOf(b) ||
        compare(a.category ?? '', b.category ?? '') ||
        compare(a.title, b.title)
      )
    })
  }

  const scored: { command: T; score: number }[] = []
  for (const command of commands) {
    const wordAt = findWord(command.title, query)
    const wordStart = findWord(command.title, query, false)
    const score = Math.max(
      fuzzyScore(command.title, query) ?? -1,
      // The first "c" of "Sync with CoC" isn't the one that "coc" means.
      wordAt < 0 ? -1 : WHOLE_WORD_BOOST + fuzzyScore(command.title.slice(wordAt), query)!,
      // Nor is the "w" of "New Class (Wizard)" the one that "wiz" means.
      wordStart < 0 ? -1 : fuzzyScore(command.title.slice(wordStart), query)!,
      fuzzyScore(command.title, withoutCategory(query, command.category)) ?? -1,
      (fuzzyScore(command.category ?? '', query) ?? -1) * CATEGORY_SCORE_WEIGHT,
      (fuzzyScore(command.id, query) ?? -1) * ID_SCORE_WEIGHT,
      // Ids have abbreviations that titles spell out: "xpp.wizard.edt".
      command.id.toLowerCase().endsWith(`.${query.trim().toLowerCase()}`) ? WHOLE_WORD_BOOST : -1,
    )
    if (score < 0) continue
    const index = recent.get(command.id)
    scored.push({ command, score: index === undefined ? score : score + RECENT_COMMAND_BOOST - index })
  }
  return sortedPrefix(
    scored,
    limit,
    (a, b) =>
      b.score - a.score ||
      Number(isEditorAction(a.command)) - Number(isEditorAction(b.command)) ||
      compare(a.command.title, b.command.title),
  ).map(({ command }) => command)
}

const isEditorAction = ({ category }: Rankable) => category === EDITOR_CATEGORY

/** Lets "X++: New" find the commands of the category "X++" whose own title doesn't repeat it. */
function withoutCategory(query: string, category = ''): string {
  const prefix = `${category}:`.toLowerCase()
  const trimmed = query.trimStart()
  return category && trimmed.toLowerCase().startsWith(prefix) ? trimmed.slice(prefix.length) : query
}

/** Returns the position of the query in the text, or -1. It must start with a word, and end with one if `isWhole`. */
function findWord(text: string, query: string, isWhole = true): number {
  const searched = text.toLowerCase()
  const word = query.trim().toLowerCase()
  let at = searched.indexOf(word)
  while (at >= 0 && (isWordPart(searched[at - 1]) || (isWhole && isWordPart(searched[at + word.length]))))
    at = searched.indexOf(word, at + 1)
  return at
}

const isWordPart = (character = '') => /[\p{L}\p{N}]/u.test(character)

/** True if the text contains each word of the query. */
export function containsWords(text: string, query: string): boolean {
  const searched = text.toLowerCase()
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => searched.includes(word))
}

/** Scores the query as a subsequence of the text. Returns null if it isn't one. */
export function fuzzyScore(text: string, query: string): number | null {
  const searched = text.toLowerCase()
  let score = 0
  let last = -1
  for (const character of query.trim().toLowerCase()) {
    const at = searched.indexOf(character, last + 1)
    if (at < 0) return null
    score += MATCH_POINTS
    if (at === 0 || isWordBreak(searched.charCodeAt(at - 1))) score += WORD_START_POINTS
    if (last >= 0 && at === last + 1) score += ADJACENT_POINTS
    last = at
  }
  return score
}

function isWordBreak(code: number): boolean {
  switch (code) {
    case 0x2d: // -
    case 0x2e: // .
    case 0x2f: // /
    case 0x3a: // :
    case 0x5f: // _
      return true
    default:
      return code <= 0x20 || (code > 0x7f && /\s/.test(String.fromCharCode(code)))
  }
}

/** Returns the first `limit` items in sort order without sorting the whole list. */
function sortedPrefix<T extends object>(
  items: readonly T[],
  limit: number,
  compareItems: (a: T, b: T) => number,
): T[] {
  if (items.length <= limit) return items.toSorted(compareItems)
  const first: T[] = []
  for (const item of items) {
    const last = first[limit - 1]
    if (last && compareItems(last, item) <= 0) continue
    const previous = first.findLastIndex((other) => compareItems(other, item) <= 0)
    first.splice(previous + 1, 0, item)
    if (first.length > limit) first.pop()
  }
  return first
}
