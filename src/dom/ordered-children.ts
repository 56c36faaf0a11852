/**
 * Returns a function that inserts elements into `parent` so that their ids follow `order`, whichever is added
 * first. Ids that `order` doesn't list come last, in the order of their insertion.
 */
export function orderedChildren(
  parent: Element,
  order: readonly string[],
): (id: string, element: Element) => void {
  const ranks = new WeakMap<Element, number>()
  return (id, element) => {
    const rank = order.includes(id) ? order.indexOf(id) : order.length
    // Children that weren't added through this function stay at the end.
    const next = [...parent.children].find((child) => (ranks.get(child) ?? Number.POSITIVE_INFINITY) > rank)
    ranks.set(element, rank)
    parent.insertBefore(element, next ?? null)
  }
}
