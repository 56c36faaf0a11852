import './tree.css'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { putInOrder } from '../dom/put-in-order'
import type { Icon } from './icon'
import { createInlineNameField } from './inline-name-field'
import { rowIndexForKey } from './row-keys'
import { fitsAnyRow } from './row-label'
import {
  actionAt,
  hasSameContent,
  isDecorated,
  type RowContent,
  renderRowContent,
  replaceRowContent,
  replaceRowIcon,
  setTabStop,
} from './tree-row-content'
import { createTypeAhead } from './type-ahead'

export interface TreeNode extends RowContent {
  /** Unique among siblings; identifies the node across calls of `show`. */
  key: string
  tooltip?: string
  /** The class of the node's element: a `details` for a branch, an `li` for every other node. */
  className?: string
  /** The class of the row that shows the label. */
  rowClass?: string
  /** Data attributes of the node's element. */
  data?: Record<string, string>
  /** Makes the node a branch. Called when it opens, and on every `show` while it is open. */
  children?: () => TreeNode[] | Promise<TreeNode[]>
  startsOpen?: boolean
  /**
   * For a branch in a long list: it is rendered as a plain `li` and gets its `details` when first opened.
   * With `data`, which selectors search for, or `startsOpen` it has the `details` from the start.
   */
  isListItem?: boolean
  chevronTooltip?: string
  /** Run by a click, Enter or Space. A branch without it opens and closes. */
  activate?: () => void
  /**
   * Opens the node's document, in place of `activate`. A click or Space leaves the focus in the tree; Enter and a double
   * click move it to the document.
   */
  open?: (takesFocus: boolean) => void
  onDoubleClick?: () => void
  /** Takes window coordinates. */
  openMenu?: (x: number, y: number) => void
  /** Handlers for other keys, by key name, such as `Delete`. */
  keys?: Record<string, () => void>
}

export interface Tree {
  element: HTMLElement
  /**
   * Shows these nodes. While the subject stays the same, only rows that differ are touched and open nodes stay
   * open; another subject starts closed and at its top.
   *
   * If the subject `returns`, its open branches, selection and scroll position are restored after another subject, such
   * as search results, was shown in between.
   */
  show(subject: string, nodes: TreeNode[], returns?: boolean): void
  /**
   * Reloads the children of one branch. A path lists the keys from the top level down. If the branch isn't listed yet,
   * its nearest listed ancestor is reloaded.
   */
  refresh(path: string[]): void
  /** Replaces the icon of a node that has one; much cheaper than a reload. */
  setIcon(path: string[], icon: Icon): void
  /** Removes a node immediately, without waiting for its branch to reload. */
  remove(path: string[]): void
  /**
   * Opens a branch and lets the user type a name: that of a new child in a row above the others, or, if `text` is the
   * name of a child, a new one in its place. The field stays open if `accept` returns false, after it has said why.
   * `onAccepted` then runs with the focus in the tree, unless the user has left the field for another place.
   */
  promptName(path: string[], prompt: NamePrompt): void
  /** Focuses the current row. */
  focus(): void
  /** Selects a node, now or as soon as its branch has loaded it. */
  goTo(path: string[]): void
}

export interface NamePrompt {
  text?: string
  accept(name: string): Promise<boolean>
  onAccepted(name: string, hasFocus: boolean): void
}

/** A rendered node. */
interface Item {
  node: TreeNode
  parent: Item | null
  depth: number
  element: HTMLElement
  row: HTMLElement
  details: HTMLDetailsElement | null
  children: Item[]
  /** The `ul` elements that contain the children rendered as `li`. */
  lists: HTMLUListElement[]
  /** The children are up to date, or are being loaded. */
  isLoaded: boolean
  latest?: ReturnType<typeof createLatest>
}

/** Rows per `ul`; the browser lays out only the lists near the viewport. */
const LIST_ROWS = 50

/** The delay before "loading..." is shown, so that fast loads do not flicker. */
const LOADING_MS = 100

/** A tree of any size: rows are created when their branch opens, and are not laid out while off screen. */
export function createTree(label: string): Tree {
  const element = h('div', { className: 'tree', role: 'tree', ariaLabel: label })
  const root = newItem({ key: '', label }, null, element)
  const itemOfRow = new WeakMap<Element, Item>()
  const typeAhead = createTypeAhead()
  let shownSubject: string | undefined
  let shownReturns = false
  /** The last subject that returns, while another one is shown. */
  let hidden: { subject?: string; children: Item[]; current?: Item; scrollTop: number } | undefined
  /** The row that the Tab key reaches. */
  let current: Item | undefined
  /** The path to select once it has loaded; dropped when the user selects another row. */
  let pendingPath: string[] | undefined

  element.addEventListener('click', (event) => {
    const item = itemAt(event)
    if (!item) return
    // Prevents the native toggle of a <summary>.
    event.preventDefault()
    const isOnChevron = (event.target as Element).closest('.tree-chevron') !== null
    const action = actionAt(event.target as Element, item.row, item.node)
    if (action) {
      if (!action.disabled) action.run()
    } else if (isOnChevron) setOpen(item, !isOpen(item))
    else activate(item)
  })
  element.addEventListener('dblclick', (event) => {
    if ((event.target as Element).closest('button, .tree-chevron')) return
    const node = itemAt(event)?.node
    if (node?.onDoubleClick) node.onDoubleClick()
    else node?.open?.(true)
  })
  // A click takes about 100 ms from press to release, which is enough to load a large branch before it expands.
  element.addEventListener('pointerdown', (event) => {
    const item = itemAt(event)
    if (event.button === 0 && item?.details && !item.node.activate && !item.node.open) void load(item)
  })
  element.addEventListener('contextmenu', (event) => {
    const openMenu = itemAt(event)?.node.openMenu
    if (!openMenu) return
    event.preventDefault()
    openMenu(event.clientX, event.clientY)
  })
  element.addEventListener('focusin', (event) => {
    const item = itemAt(event)
    if (item) select(item)
  })
  element.addEventListener('keydown', handleKey)
  // The browser's find-in-page can also open a `details`.
  element.addEventListener(
    'toggle',
    ({ target }) => {
      const item = itemOfRow.get((target as Element).firstElementChild!)
      if (item && isOpen(item) !== (item.row.ariaExpanded === 'true')) setOpen(item, isOpen(item))
    },
    true,
  )

  return {
    element,
    show(subject, nodes, returns = false) {
      if (subject === shownSubject) return showChildren(root, nodes)
      const returning = hidden?.subject === subject ? hidden : undefined
      if (returning) hidden = undefined
      if (shownReturns)
        hidden = { subject: shownSubject, children: root.children, current, scrollTop: element.scrollTop }
      shownSubject = subject
      shownReturns = returns
      // Setting scrollTop after the change would force a layout of all new rows.
      element.scrollTop = 0
      showChildren(root, nodes, returning?.children ?? [])
      if (!returning) return
      if (returning.current?.row.isConnected) goToItem(returning.current)
      element.scrollTop = returning.scrollTop
    },
    refresh(path) {
      let item: Item | undefined = root
      let nearest: Item | undefined
      for (const key of path) {
        item = item?.children.find(({ node }) => node.key === key)
        nearest = item ?? nearest
      }
      if (nearest) reload(nearest)
    },
    setIcon(path, icon) {
      const item = find(path)
      if (!item) return
      item.node = { ...item.node, icon }
      replaceRowIcon(item.row, icon)
    },
    remove(path) {
      const item = find(path)
      if (item?.parent)
        setChildren(
          item.parent,
          item.parent.children.filter((child) => child !== item),
        )
    },
    promptName,
    focus: () => current?.row.focus(),
    goTo,
  }

  function itemAt({ target }: Event): Item | undefined {
    const row = target instanceof Element && target.closest('.row')
    return row ? itemOfRow.get(row) : undefined
  }

  function find(path: string[]): Item | undefined {
    let item: Item | undefined = root
    for (const key of path) item = item?.children.find(({ node }) => node.key === key)
    return item
  }

  /** Updates the children of a branch to match `nodes`, reusing the rows of `old` whose key is still present. */
  function showChildren(parent: Item, nodes: TreeNode[], old = parent.children) {
    const pathToSelect = pendingPath
    const kept = new Map(old.map((child) => [child.node.key, child]))
    const children = nodes.map((node) => {
      const item = kept.get(node.key)
      if (!item || !isSameKind(item.node, node)) return createItem(node, parent)
      kept.delete(node.key)
      update(item, node)
      return item
    })
    setChildren(parent, children)
    if (pathToSelect) goTo(pathToSelect)
  }

  function setChildren(parent: Item, children: Item[]) {
    const before = parent.children
    parent.children = children
    keepFocus(parent, before, () => {
      const remaining = new Set(parent.children)
      for (const child of before) if (!remaining.has(child)) child.element.remove()
      arrange(parent)
    })
  }

  function createItem(node: TreeNode, parent: Item): Item {
    const item = newItem(node, parent, element)
    const isPlain = node.isListItem && !node.data && !node.startsOpen
    draw(item, node.children !== undefined && !isPlain)
    if (node.startsOpen) setOpen(item, true)
    return item
  }

  function draw(item: Item, asDetails: boolean) {
    const { node, depth } = item
    item.row = emptyRow(asDetails ? 'summary' : 'li', depth, node)
    renderRowContent(item.row, node)
    itemOfRow.set(item.row, item)
    // Chromium ignores the role of a `summary` unless its `details` has one, too.
    item.details = asDetails ? h('details', { role: 'none' }, item.row) : null
    item.element = item.details ?? item.row
    if (item.details && node.isListItem) item.element = h('li', { role: 'none' }, item.details)
    else if (item.details) item.element.style.setProperty('--depth', `${depth}`)
    if (node.data) Object.assign((item.details ?? item.element).dataset, node.data)
    applyAttributes(item)
  }

  function applyAttributes({ node, row, element }: Item) {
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

  function update(item: Item, node: TreeNode) {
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
    reload(item)
  }

  function reload(item: Item) {
    item.isLoaded = false
    if (isOpen(item)) void load(item)
  }

  /** Orders the children's elements, grouping consecutive `li` elements into lists. */
  function arrange(parent: Item) {
    const reusableLists = parent.lists
    /** Maps each list to its items, and each `details` to an empty array. */
    const blocks = new Map<HTMLElement, Item[]>()
    let items: Item[] | undefined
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

  /** Runs `change` and keeps the focus on its row; if that row is removed, on the row that takes its place. */
  function keepFocus(parent: Item, before: Item[], change: () => void) {
    const hadFocus = current?.row.contains(document.activeElement)
    let affectedChild = current
    while (affectedChild && affectedChild.parent !== parent) affectedChild = affectedChild.parent ?? undefined
    const at = affectedChild ? before.indexOf(affectedChild) : -1
    change()
    if (affectedChild && !parent.children.includes(affectedChild)) {
      const next = parent.children[Math.min(at, parent.children.length - 1)] ?? parent
      current = next === root ? undefined : next
    }
    current ??= root.children[0]
    if (!current) return
    setTabStop(current.row, true)
    if (hadFocus && !current.row.contains(document.activeElement)) current.row.focus({ preventScroll: true })
  }

  function goTo(path: string[]) {
    const item = find(path)
    if (item) goToItem(item)
    else pendingPath = path
  }

  function goToItem(item: Item) {
    if (element.contains(document.activeElement)) focusRow(item)
    else select(item)
  }

  function select(item: Item) {
    pendingPath = undefined
    if (current) {
      setTabStop(current.row, false)
      current.row.ariaSelected = null
      current.row.classList.remove('selected')
    }
    current = item
    setTabStop(item.row, true)
    item.row.ariaSelected = 'true'
    item.row.classList.add('selected')
  }

  function activate(item: Item, takesFocus = false) {
    if (item.node.open) item.node.open(takesFocus)
    else if (item.node.activate) item.node.activate()
    else if (item.node.children) setOpen(item, !isOpen(item))
  }

  function setOpen(item: Item, open: boolean) {
    if (!item.details) {
      const plain = item.element
      const hadFocus = document.activeElement === item.row
      draw(item, true)
      plain.replaceWith(item.element)
      if (item === current) select(item)
      if (hadFocus) item.row.focus({ preventScroll: true })
    }
    item.details!.open = open
    item.row.ariaExpanded = `${open}`
    if (open) void load(item)
    // The current row is the tree's Tab stop, so it must not be hidden in a closed branch.
    else if (isInside(current, item)) {
      if (current!.row.contains(document.activeElement)) focusRow(item)
      else select(item)
    }
  }

  async function load(item: Item) {
    if (item.isLoaded) return
    item.isLoaded = true
    item.latest ??= createLatest()
    const isCurrent = item.latest.begin()
    let nodes = item.node.children!()
    if (nodes instanceof Promise) {
      const loadingTimer = setTimeout(() => {
        if (item.children.length === 0) showChildren(item, [messageNode('loading...')])
      }, LOADING_MS)
      nodes = await nodes.catch((error) => {
        // Retry when the branch is next opened.
        if (isCurrent()) item.isLoaded = false
        return [messageNode(messageOf(error))]
      })
      clearTimeout(loadingTimer)
    }
    if (isCurrent()) showChildren(item, nodes)
  }

  function focusRow(item: Item | undefined) {
    // focus() alone would scroll the row to the centre.
    item?.row.focus({ preventScroll: true })
    item?.row.scrollIntoView({ block: 'nearest' })
  }

  function handleKey(event: KeyboardEvent) {
    const item = itemAt(event)
    if (event.ctrlKey || event.altKey || event.metaKey) return
    // Some trees are a Tab stop of their own.
    if (event.target === element && event.key.startsWith('Arrow')) {
      event.preventDefault()
      focusRow(current)
    }
    if (!item) return
    // On an action button, Enter and Space click the button.
    if (event.target !== item.row && (event.key === 'Enter' || event.key === ' ')) return
    const items = [...visibleDescendants(root)]
    const at = items.indexOf(item)
    const keyHandler = item.node.keys?.[event.key]
    const labels = items.map(({ node }) => node.label)
    const targetIndex = rowIndexForKey(event.key, at, items.length, element) ?? typeAhead(event, labels, at)

    if (keyHandler) keyHandler()
    else if (targetIndex !== undefined) focusRow(items[targetIndex])
    else if (event.key === 'Enter' || event.key === ' ') activate(item, event.key === 'Enter')
    else if (event.key === 'ArrowRight' && item.node.children) {
      if (isOpen(item)) focusRow(item.children[0])
      else setOpen(item, true)
    } else if (event.key === 'ArrowLeft') {
      if (isOpen(item)) setOpen(item, false)
      else if (item.parent !== root) focusRow(item.parent!)
    } else return
    event.preventDefault()
  }

  function promptName(path: string[], { text = '', accept, onAccepted }: NamePrompt) {
    const parent = find(path)
    if (!parent?.node.children) return
    setOpen(parent, true)
    parent.details!.querySelector(':scope > .tree-prompt')?.remove()
    const input = createInlineNameField({
      text,
      ariaLabel: 'Name',
      accept,
      onEnd(name, byKey) {
        prompt.remove()
        if (byKey) focusRow(current)
        if (name !== null) onAccepted(name, byKey)
      },
    })
    const prompt = h('ul', { className: 'tree-prompt', role: 'none' }, h('li', { className: 'row' }, input))
    prompt.style.setProperty('--depth', `${parent.depth + 1}`)
    parent.row.after(prompt)
    const renamed = parent.children.find(({ node }) => node.key === text)
    if (renamed) placeOver(renamed.row, prompt)
    input.focus()
    const extensionStart = renamed?.node.children ? -1 : text.lastIndexOf('.')
    input.setSelectionRange(0, extensionStart > 0 ? extensionStart : text.length)
  }
}

const rowTemplates = new Map<string, HTMLElement>()

/** The prompt isn't put into the row's list, since a reload of the branch would remove it. */
function placeOver(row: HTMLElement, prompt: HTMLElement) {
  prompt.classList.add('tree-rename')
  prompt.style.top = `${row.getBoundingClientRect().top - prompt.getBoundingClientRect().top}px`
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

function newItem(node: TreeNode, parent: Item | null, element: HTMLElement): Item {
  return {
    node,
    parent,
    depth: parent ? parent.depth + 1 : -1,
    element,
    row: element,
    details: null,
    children: [],
    lists: [],
    isLoaded: false,
  }
}

const isOpen = ({ details }: Item) => details?.open === true

/** Counts the item's own row and those of its open branches. */
function countRows(item: Item): number {
  return isOpen(item) ? item.children.reduce((sum, child) => sum + countRows(child), 1) : 1
}

function isSameKind(a: TreeNode, b: TreeNode) {
  return !a.children === !b.children && a.isListItem === b.isListItem
}

function isInside(item: Item | null | undefined, ancestor: Item): boolean {
  return item?.parent ? item.parent === ancestor || isInside(item.parent, ancestor) : false
}

function* visibleDescendants(item: Item): Generator<Item> {
  for (const child of item.children) {
    yield child
    if (isOpen(child)) yield* visibleDescendants(child)
  }
}
