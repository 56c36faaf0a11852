import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { putInOrder } from '../dom/put-in-order'
import { fitsAnyRow } from './row-label'
import type { TreeNode } from './tree'
import { hasSameContent, isDecorated, renderRowContent, replaceRowContent } from './tree-row-content'

/** A rendered node. */
export interface TreeItem {
  node: TreeNode
  parent: TreeItem | null
  depth: number
  element: HTMLElement
  row: HTMLElement
  details: HTMLDetailsElement | null
  children: TreeItem[]
  /** The `ul` elements that contain the children rendered as `li`. */
  lists: HTMLUListElement[]
}

/** Rows per `ul`; the browser lays out only the lists near the viewport. */
const LIST_ROWS = 50

const rowTemplates = new Map<string, HTMLElement>()

export function newItem(node: TreeNode, parent: TreeItem | null, element: HTMLElement): TreeItem {
  return {
    node,
    parent,
    depth: parent ? parent.depth + 1 : -1,
    element,
    row: element,
    details: null,
    children: [],
    lists: [],
  }
}

export const isOpen = ({ details }: TreeItem) => details?.open === true

export function isInside(item: TreeItem | null | undefined, ancestor: TreeItem): boolean {
  return item?.parent ? item.parent === ancestor || isInside(item.parent, ancestor) : false
}

/** The path lists the keys from the top level down. */
export function findItem(root: TreeItem, path: readonly string[]): TreeItem | undefined {
  let item: TreeItem | undefined = root
  for (const key of path) item = item?.children.find(({ node }) => node.key === key)
  return item
}

export function* visibleDescendants(item: TreeItem): Generator<TreeItem> {
  for (const child of item.children) {
    yield child
    if (isOpen(child)) yield* visibleDescendants(child)
  }
}

/** Creates the item's elements, as a `details` if it is a branch that can be opened. */
export function draw(item: TreeItem, asDetails: boolean): void {
  const { node, depth } = item
  item.row = emptyRow(asDetails ? 'summary' : 'li', depth, node)
  renderRowContent(item.row, node)
  // Chromium ignores the role of a `summary` unless its `details` has one, too.
  item.details = asDetails ? h('details', { role: 'none' }, item.row) : null
  item.element = item.details ?? item.row
  if (item.details && node.isListItem) item.element = h('li', { role: 'none' }, item.details)
  else if (item.details) item.element.style.setProperty('--depth', `${depth}`)
  if (node.data) Object.assign((item.details ?? item.element).dataset, node.data)
  applyAttributes(item)
}

/** Makes the item show another version of its node, and touches only what differs. */
export function redraw(item: TreeItem, node: TreeNode): void {
  const old = item.node
  item.node = node
  const isContentChanged = !hasSameContent(old, node)
  if (isContentChanged) replaceRowContent(item.row, node)
  if (
    isContentChanged ||
    old.tooltip !== node.tooltip ||
    old.className !== node.className ||
    old.rowClass !== node.rowClass
  )
    applyAttributes(item)
}

function applyAttributes({ node, row, element }: TreeItem) {
  if (element !== row) element.className = node.className ?? ''
  row.className = classNames(
    'row',
    element === row && node.className,
    node.rowClass,
    isDecorated(node) && 'tree-decorated',
    row.ariaSelected && 'selected',
  )
  row.title = tooltipOf(node)
}

/** Puts the children's elements in order, and groups consecutive `li` elements into lists. */
export function arrange(parent: TreeItem): void {
  const reusableLists = parent.lists
  /** Maps each list to its items, and each `details` to an empty array. */
  const blocks = new Map<HTMLElement, TreeItem[]>()
  let items: TreeItem[] | undefined
  parent.lists = []
  for (const item of parent.children) {
    if (item.element instanceof HTMLDetailsElement) {
      blocks.set(item.element, [])
      items = undefined
      continue
    }
    if (!items || items.length === LIST_ROWS) {
      const list = reusableLists.shift() ?? h('ul', { role: 'none' })
      parent.lists.push(list)
      items = []
      blocks.set(list, items)
    }
    items.push(item)
  }
  for (const list of parent.lists) {
    const items = blocks.get(list)!
    const rowCount = items.reduce((sum, item) => sum + countRows(item), 0)
    list.style.setProperty('--depth', `${parent.depth + 1}`)
    list.style.setProperty('--rows', `${rowCount}`)
    putInOrder(
      list,
      items.map(({ element }) => element),
    )
  }
  for (const list of reusableLists) list.remove()
  putInOrder(parent.details ?? parent.element, [...blocks.keys()])
}

/** Counts the item's own row and those of its open branches. */
function countRows(item: TreeItem): number {
  return isOpen(item) ? item.children.reduce((sum, child) => sum + countRows(child), 1) : 1
}

/** Returns a row without content. Cloning a template is several times faster than building each row. */
function emptyRow(tag: 'summary' | 'li', depth: number, { children, chevronTooltip = '' }: TreeNode) {
  const kind = `${tag} ${depth} ${children ? chevronTooltip : null}`
  let template = rowTemplates.get(kind)
  if (!template) {
    template = h(tag, { className: 'row', role: 'treeitem', ariaLevel: `${depth + 1}`, tabIndex: -1 })
    if (children) {
      template.ariaExpanded = 'false'
      template.append(h('span', { className: 'chevron tree-chevron', title: chevronTooltip }))
    }
    rowTemplates.set(kind, template)
  }
  return template.cloneNode(true) as HTMLElement
}

/** The tooltip has the whole name, if the row may truncate it. */
function tooltipOf({ label, tooltip = '', rowClass, className }: TreeNode) {
  const isMessage = `${rowClass} ${className}`.includes('tree-message')
  if (isMessage || fitsAnyRow(label) || tooltip.includes(label)) return tooltip
  return tooltip ? `${label}\n${tooltip}` : label
}

/** A dim row that shows a message. */
export function messageNode(label: string): TreeNode {
  return { key: `message ${label}`, label, rowClass: 'tree-message' }
}
