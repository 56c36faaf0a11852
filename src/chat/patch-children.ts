/** An element that draws an item. */
export interface ItemView<T> {
  element: HTMLElement
  /** Draws a changed item in place. Returns false if the item needs a new element. */
  update?(item: T): boolean
}

/**
 * Returns a function that makes `parent` show a list of JSON values, one child each. Children of items with an unchanged
 * key are kept, and with them their layout, focus and text selection. The first `kept` children stay, and the items follow
 * them.
 */
export function createChildPatcher<T>(
  parent: HTMLElement,
  createView: (item: T) => ItemView<T>,
  keyOf: (item: T) => string = JSON.stringify,
): (items: T[], kept?: number) => void {
  const shown: { key: string; view: ItemView<T> }[] = []

  return (items, kept = 0) => {
    for (const { view } of shown.splice(kept + items.length)) view.element.remove()
    for (const [offset, item] of items.entries()) {
      const index = kept + offset
      const key = keyOf(item)
      const previous = shown[index]
      if (previous?.key === key) continue
      const view = previous?.view.update?.(item) ? previous.view : createView(item)
      if (!previous) parent.append(view.element)
      else if (view !== previous.view) previous.view.element.replaceWith(view.element)
      shown[index] = { key, view }
    }
  }
}
