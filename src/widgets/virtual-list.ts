import './virtual-list.css'
import { h } from '../dom/h'
import { putInOrder } from '../dom/put-in-order'
import { rowIndexForKey } from './row-keys'

/** The height of a row in pixels; the same as `--row` in the style sheets. */
export const ROW_HEIGHT = 22

/** Positions are in pixels. Items may overlap, and later ones are drawn on top. */
export interface VirtualItem {
  key: string
  top: number
  height: number
  /** The item can be focused and activated. */
  selectable: boolean
  /** The item stays in view, at the edge of the list behind which it would be. Pinned items must not overlap. */
  pinned?: boolean
}

export interface VirtualListOptions<Item> {
  label: string
  /** Fills an empty element, or updates one that already shows an item with this key. */
  render(element: HTMLElement, item: Item): void
  /** Called for Enter and Space, and for the item that a navigation key moves to. */
  activate(item: Item): void
  onClick(item: Item, target: Element, element: HTMLElement): void
}

export interface VirtualList<Item> {
  readonly element: HTMLElement
  /** Replaces the items, keeping the focus and the scroll position. */
  show(items: Item[], height: number, selectedKey: string | undefined): void
  /** Scrolls the first row of the selected item into view. */
  revealSelected(): void
  focus(): void
  focusFirst(): void
}

/** Items within this distance of the viewport are rendered, so that scrolling doesn't show gaps. */
const OVERSCAN = 400

/** A list that has elements only for the items near its viewport. It is a single Tab stop. */
export function createVirtualList<Item extends VirtualItem>(
  options: VirtualListOptions<Item>,
): VirtualList<Item> {
  const content = h('div', { className: 'virtual-list-content', role: 'none' })
  const element = h('div', { className: 'virtual-list', role: 'tree', ariaLabel: options.label }, content)
  let items: Item[] = []
  let selected: Item | undefined
  /** The Tab stop: the selected item or, without one, the item that took its place. */
  let current: Item | undefined
  let rendered = new Map<string, { item: Item; element: HTMLElement }>()

  element.addEventListener('scroll', () => draw(), { passive: true })
  new ResizeObserver(() => draw()).observe(element)
  element.addEventListener('click', ({ target }) => {
    const entry = [...rendered.values()].find((entry) => entry.element.contains(target as Node))
    if (entry) options.onClick(entry.item, target as Element, entry.element)
  })
  element.addEventListener('keydown', handleKey)

  return {
    element,
    show(next, height, selectedKey) {
      const previousTop = current?.top ?? 0
      const selectable = next.filter((item) => item.selectable)
      items = next
      selected = selectable.find(({ key }) => key === selectedKey)
      current = selected ?? selectable.find(({ top }) => top >= previousTop) ?? selectable.at(-1)
      content.style.height = `${height}px`
      draw({ updateAll: true })
    },
    revealSelected: () => reveal(selected),
    focus,
    focusFirst: () => focusItem(items.find(({ selectable }) => selectable)),
  }

  function focus() {
    if (current) rendered.get(current.key)?.element.focus({ preventScroll: true })
  }

  function focusItem(item: Item | undefined) {
    current = item
    draw({ updateAll: true })
    reveal(current)
    focus()
  }

  function reveal(item: Item | undefined) {
    if (!item) return
    const top = item.top + Number.parseFloat(getComputedStyle(element).paddingTop)
    const { above, below } = pinnedAround(item)
    const lowest = top + ROW_HEIGHT + below - element.clientHeight
    element.scrollTop = Math.min(top - above, Math.max(element.scrollTop, lowest))
    draw()
  }

  function draw({ updateAll = false } = {}) {
    const from = element.scrollTop - OVERSCAN
    const to = element.scrollTop + element.clientHeight + OVERSCAN
    const hadFocus = content.contains(document.activeElement)
    const previous = rendered
    rendered = new Map()
    for (const item of items) {
      const isNear = item.top < to && item.top + item.height > from
      if (!isNear && !item.pinned && item !== current) continue
      const existing = previous.get(item.key)?.element
      const itemElement = existing ?? h('div')
      previous.delete(item.key)
      rendered.set(item.key, { item, element: itemElement })
      if (updateAll || !existing) update(itemElement, item)
    }
    const focused = document.activeElement as HTMLElement
    for (const entry of previous.values()) entry.element.remove()
    putInOrder(
      content,
      [...rendered.values()].map((entry) => entry.element),
    )
    // Moving or removing an element drops its focus.
    if (!hadFocus || content.contains(document.activeElement)) return
    if (focused.isConnected) focused.focus({ preventScroll: true })
    else focus()
  }

  /** Returns the heights of the pinned items before and after an item, and where the last one before it ends. */
  function pinnedAround(item: Item) {
    const around = { above: 0, below: 0, previousEnd: 0 }
    for (const other of items) {
      if (!other.pinned || other === item) continue
      if (other.top > item.top) around.below += other.height
      else {
        around.above += other.height
        around.previousEnd = other.top + other.height
      }
    }
    return around
  }

  function update(itemElement: HTMLElement, item: Item) {
    options.render(itemElement, item)
    itemElement.style.height = `${item.height}px`
    itemElement.classList.toggle('pinned', item.pinned === true)
    if (item.pinned) {
      const { above, below, previousEnd } = pinnedAround(item)
      itemElement.style.marginTop = `${item.top - previousEnd}px`
      itemElement.style.top = `${above}px`
      itemElement.style.bottom = `${below}px`
    } else itemElement.style.top = `${item.top}px`
    itemElement.classList.toggle('selected', item === selected)
    // Also for headings and messages: a tree may hold only items, and headings have buttons.
    itemElement.role = 'treeitem'
    if (!item.selectable) {
      itemElement.removeAttribute('tabindex')
      return
    }
    itemElement.ariaSelected = `${item === selected}`
    itemElement.tabIndex = item === current ? 0 : -1
  }

  function handleKey(event: KeyboardEvent) {
    if (!current || event.ctrlKey || event.altKey || event.metaKey) return
    const selectable = items.filter((item) => item.selectable)
    const index = selectable.indexOf(current)
    // On a button inside an item, Enter and Space click the button.
    const isActivation =
      (event.key === 'Enter' || event.key === ' ') && event.target === rendered.get(current.key)?.element
    const targetIndex = isActivation ? index : rowIndexForKey(event.key, index, selectable.length, element)
    if (targetIndex === undefined) return
    event.preventDefault()
    const target = selectable[targetIndex]!
    options.activate(target)
    // Activating may have replaced the items, or selected another one.
    focusItem(items.find(({ key }) => key === target.key) ?? current)
  }
}
