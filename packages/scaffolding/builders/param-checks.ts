import { isRecord } from '@tarn-forge/common/type-guards'
import { fail, listOf, type Params } from './params'

/** Keys that are refused on purpose, with the reason. */
type UnsupportedKeys = Readonly<Record<string, string>>

/** Makes a key that shares a prefix win over any key that is merely close. */
const PREFIX_BONUS = 1000

/** Throws for the first key that isn't valid. `path` names the record in the message. */
export function assertKnownParams(
  builder: string,
  path: string,
  params: Params,
  validKeys: readonly string[],
  unsupported: UnsupportedKeys = {},
): void {
  const key = Object.keys(params).find((candidate) => !validKeys.includes(candidate))
  if (key === undefined) return
  if (Object.hasOwn(unsupported, key))
    fail(builder, `${path} key "${key}" is not supported — ${unsupported[key]}`)
  const closest = closestValidKey(key, validKeys)
  const hint = closest === undefined ? '' : ` — did you mean "${closest}"?`
  fail(builder, `unknown ${path} key "${key}"${hint} (valid keys: ${validKeys.join(', ')})`)
}

/** Checks the value's keys if it is a record. */
export function assertKnownObjectParams(
  builder: string,
  path: string,
  value: unknown,
  validKeys: readonly string[],
): void {
  if (isRecord(value)) assertKnownParams(builder, path, value, validKeys)
}

/** Checks the keys of each record in the value if it is a list. */
export function assertKnownArrayEntryParams(
  builder: string,
  path: string,
  value: unknown,
  validKeys: readonly string[],
): void {
  for (const [index, entry] of listOf(value).entries()) {
    assertKnownObjectParams(builder, `${path}[${index}]`, entry, validKeys)
  }
}

function closestValidKey(key: string, validKeys: readonly string[]): string | undefined {
  const given = key.toLowerCase()
  const scores = validKeys.map((validKey) => {
    const valid = validKey.toLowerCase()
    return levenshtein(given, valid) - (given.startsWith(valid) || valid.startsWith(given) ? PREFIX_BONUS : 0)
  })
  return validKeys[scores.indexOf(Math.min(...scores))]
}

function levenshtein(from: string, to: string): number {
  let row = Array.from({ length: to.length + 1 }, (_, column) => column)
  for (let line = 0; line < from.length; line++) {
    const next = [line + 1]
    for (let column = 0; column < to.length; column++) {
      const replaced = row[column]! + (from[line] === to[column] ? 0 : 1)
      next.push(Math.min(replaced, row[column + 1]! + 1, next[column]! + 1))
    }
    row = next
  }
  return row[to.length]!
}
