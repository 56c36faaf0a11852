import type { CommandSpec } from '../commands/command-registry'

type Rankable = Pick<CommandSpec, 'id' | 'title' | 'category'>

/** For the command that was run last; each one before it gets a point less. */
const RECENT_COMMAND_BOOST = 50
const CATEGORY_SCORE_WEIGHT = 0.5
const ID_SCORE_WEIGHT = 0.25

const MATCH_POINTS = 1
const WORD_START_POINTS = 8
const ADJACENT_POINTS = 5

const { compare } = new Intl.Collator()

/**
 * The commands that hold the query's letters in order, the best match first, at most `limit` of them.
 * Without a query: all, the recently run ones first.
 */
export function rankCommands<T extends Rankable>(
  commands: readonly T[],
  query: string,
  recentIds: readonly string[],
  limit = Number.POSITIVE_INFINITY,
): T[] {
  const recent = new Map(recentIds.map((id, index) => [id, index]))
  if (!query.trim()) {
    const placeOf = ({ id }: T) => recent.get(id) ?? recentIds.length
    return firstInOrder(commands, limit, (a, b) => {
      return (
        placeOf(a) - placeOf(b) || compare(a.category ?? '', b.category ?? '') || compare(a.title, b.title)
      )
    })
  }

  const scored: { command: T; score: number }[] = []
  for (const command of commands) {
    const score = Math.max(
      fuzzyScore(command.title, query) ?? -1,
      (fuzzyScore(command.category ?? '', query) ?? -1) * CATEGORY_SCORE_WEIGHT,
      (fuzzyScore(command.id, query) ?? -1) * ID_SCORE_WEIGHT,
    )
    if (score < 0) continue
    const place = recent.get(command.id)
    scored.push({ command, score: place === undefined ? score : score + RECENT_COMMAND_BOOST - place })
  }
  return firstInOrder(
    scored,
    limit,
    (a, b) => b.score - a.score || compare(a.command.title, b.command.title),
  ).map(({ command }) => command)
}

/** How well the text holds the query's letters in order; null when it doesn't. */
export function fuzzyScore(text: string, query: string): number | null {
  const searched = text.toLowerCase()
  let score = 0
  let last = -1
  for (const letter of query.trim().toLowerCase()) {
    const at = searched.indexOf(letter, last + 1)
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

/** Thousands may match and few are shown, so only those few are put in order. */
function firstInOrder<T>(items: readonly T[], limit: number, compareItems: (a: T, b: T) => number): T[] {
  if (items.length <= limit) return items.toSorted(compareItems)
  const first: T[] = []
  for (const item of items) {
    if (first.length === limit && compareItems(first[limit - 1]!, item) <= 0) continue
    let place = first.length
    while (place > 0 && compareItems(first[place - 1]!, item) > 0) place--
    first.splice(place, 0, item)
    if (first.length > limit) first.pop()
  }
  return first
}
