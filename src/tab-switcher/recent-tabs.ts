import type { Rename } from '../files/rename'

/** Tracks documents in most-recently-used order. */
export function createRecentTabs() {
  let order: string[] = []
  return {
    touchRecentTab(uri: string) {
      order = [uri, ...order.filter((other) => other !== uri)]
    },
    followRename({ newUriOf }: Rename) {
      order = order.map((uri) => newUriOf(uri) ?? uri)
    },
    /** Returns the open tabs in most-recently-used order. Tabs that were never activated come last. */
    reconcile(open: readonly string[]): readonly string[] {
      const known = order.filter((uri) => open.includes(uri))
      order = [...known, ...open.filter((uri) => !known.includes(uri))]
      return order
    },
  }
}
