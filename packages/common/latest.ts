/**
 * Guards a view against responses that arrive after a newer request was sent:
 *
 *     const isCurrent = latest.begin()
 *     const hits = await search(query)
 *     if (isCurrent()) show(hits)
 */
export function createLatest() {
  let newest = 0
  return {
    begin() {
      const ticket = ++newest
      return () => ticket === newest
    },
    /** Marks every pending request as stale. */
    cancel() {
      newest++
    },
  }
}
