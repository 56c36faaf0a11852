/**
 * Guards a view against responses that arrive too late:
 *
 *     const isCurrent = latest.begin()
 *     const hits = await search(query)
 *     if (isCurrent()) show(hits)
 */
export function createLatest() {
  let newest = 0
  let newestShown = 0
  return {
    /** The response is shown unless a newer request was sent. */
    begin() {
      const ticket = ++newest
      return () => ticket === newest
    },
    /**
     * For requests that repeat the same question, often several at once: the response is shown unless that of a newer
     * request was shown before. Call the returned function last, since the caller must show the response if it
     * returns true.
     */
    beginRefresh() {
      const ticket = ++newest
      return () => {
        if (ticket < newestShown) return false
        newestShown = ticket
        return true
      }
    },
    /** Marks every pending request as stale. */
    cancel() {
      newestShown = ++newest
    },
  }
}
