/** The size of one tool result, about 15,000 tokens. Every later round of the turn sends it again. */
export const MAX_RESULT_LENGTH = 60_000
/** Reserved in a result for the note that says what was cut. */
export const NOTE_LENGTH = 10_000

export const jsonLength = (value: unknown) => JSON.stringify(value).length

/** Returns the leading items whose JSON fits into `length` characters. */
export function takeFitting<T>(items: T[], length: number): T[] {
  let remaining = length
  const firstExcess = items.findIndex((item) => {
    remaining -= jsonLength(item) + 1
    return remaining < 0
  })
  return firstExcess < 0 ? items : items.slice(0, firstExcess)
}

/** Returns at most `limit` rows. Query one row more, so that a cut can be detected and reported with the advice. */
export function boundedRows<T>(rows: T[], limit: number, advice: string): { results: T[]; cut?: string } {
  const results = takeFitting(rows.slice(0, limit), MAX_RESULT_LENGTH)
  if (results.length === rows.length) return { results }
  return { results, cut: `Only the first ${results.length} results are shown. ${advice}` }
}
