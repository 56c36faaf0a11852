/**
 * Guards a view against answers that arrive after a newer question:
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
    /** Makes every question that is still open stale. */
    cancel() {
      newest++
    },
  }
}
