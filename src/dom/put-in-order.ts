/**
 * Makes `elements` the last children of `parent`, in this order. Elements that are already in place are not moved,
 * so they keep their focus and scroll position.
 */
export function putInOrder(parent: HTMLElement, elements: HTMLElement[]): void {
  // One append is faster than many insertions.
  if (elements.every((element) => element.parentElement !== parent)) {
    parent.append(...elements)
    return
  }
  let next: HTMLElement | null = null
  for (const element of elements.toReversed()) {
    if (element.parentElement !== parent || element.nextSibling !== next) parent.insertBefore(element, next)
    next = element
  }
}

/** Like `replaceChildren`, but the children that remain keep their focus and scroll position. */
export function updateChildren(parent: HTMLElement, elements: HTMLElement[]): void {
  const kept = new Set<Element>(elements)
  for (const child of [...parent.children]) if (!kept.has(child)) child.remove()
  putInOrder(parent, elements)
}
