/** The documents in the order in which they were last used, the newest first. */
export function createRecentTabs() {
  let order: string[] = []
  return {
    touchRecentTab(uri: string) {
      order = [uri, ...order.filter((other) => other !== uri)]
    },
    /** The order of the tabs that are open now; those never used come last. */
    reconcile(open: readonly string[]): readonly string[] {
      const known = order.filter((uri) => open.includes(uri))
      order = [...known, ...open.filter((uri) => !known.includes(uri))]
      return order
    },
  }
}
