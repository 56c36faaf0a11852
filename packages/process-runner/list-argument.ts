/**
 * The limit for a list of names that is passed as one argument. Windows limits a whole command line to 32,767
 * characters; the rest is for the program's path and the other arguments. The limit holds on every system, so that a
 * tool is called in the same way everywhere.
 */
export const MAX_LIST_LENGTH = 24_000

/** Divides names, each followed by a separator, into lists that are short enough for one argument. */
export function splitList<Item>(items: readonly Item[], nameOf: (item: Item) => string): Item[][] {
  const lists: Item[][] = []
  let length = Infinity
  for (const item of items) {
    const added = nameOf(item).length + 1
    if (length + added > MAX_LIST_LENGTH) {
      lists.push([])
      length = 0
    }
    lists.at(-1)?.push(item)
    length += added
  }
  return lists
}
