/** An element that draws an item. */
export interface ItemView<T> {
  element: HTMLElement
  /** Draws a changed item in place. Returns false if the item needs a new element. */
  update?(item: T): boolean
}

/**
 * Returns a function that makes `parent` show a list of JSON values, one child each. Children of unchanged items
 * are kept, and with them their layout, focus and text selection.
 */
export function createChildPatcher<T>(
  parent: HTMLElement,
  createView: (item: T) => ItemView<T>,
): (items: T[]) => void {
  const shown: { json: string; view: ItemView<T> }[] = []

  return (items) => {
    for (const { view } of shown.splice(items.length)) view.element.remove()
    for (const [index, item] of items.entries()) {
      const json = JSON.stringify(item)
      const previous = shown[index]
      if (previous?.json === json) continue
      const view = previous?.view.update?.(item) ? previous.view : createView(item)
      if (!previous) parent.append(view.element)
      else if (view !== previous.view) previous.view.element.replaceWith(view.element)
      shown[index] = { json, view }
    }
  }
}
