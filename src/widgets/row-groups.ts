import './row-groups.css'
import { h } from '../dom/h'

const GROUP_SIZE = 50

/** The function that creates the rows of each group that is still empty. */
const deferredGroups = new WeakMap<Element, () => void>()

/**
 * Splits a long list into groups that the browser lays out only when they come near the viewport. Groups after
 * the first `eagerRows` rows also put off creating their rows until then.
 */
export function rowGroups<T>(
  items: readonly T[],
  buildRow: (item: T, index: number) => HTMLElement,
  eagerRows = Number.POSITIVE_INFINITY,
): HTMLElement[] {
  const groups: HTMLElement[] = []
  for (let start = 0; start < items.length; start += GROUP_SIZE) {
    const members = items.slice(start, start + GROUP_SIZE)
    const group = rowGroup(members.length)
    const fill = () => {
      deferredGroups.delete(group)
      group.append(...members.map((item, index) => buildRow(item, start + index)))
    }
    if (start < eagerRows) fill()
    else {
      deferredGroups.set(group, fill)
      group.addEventListener('contentvisibilityautostatechange', (event) => {
        if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) deferredGroups.get(group)?.()
      })
    }
    groups.push(group)
  }
  return groups
}

/** Returns a container that is laid out only near the viewport; `rowCount` gives its height until then. */
export function rowGroup(rowCount: number, ...children: HTMLElement[]): HTMLElement {
  const group = h('div', { className: 'row-group' }, ...children)
  group.style.setProperty('--rows', String(rowCount))
  return group
}

/** Creates the remaining rows of a list, for code that needs all of them in the DOM. */
export function buildDeferredRows(list: HTMLElement): void {
  for (const group of list.querySelectorAll('.row-group:empty')) deferredGroups.get(group)?.()
}
