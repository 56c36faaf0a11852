import './tree.css'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { h } from '../dom/h'
import { rowIndexForKey } from './row-keys'
import { createTypeAhead } from './type-ahead'

export interface TreeNode {
  /** Tells the node from its siblings, and finds it again when the tree is shown anew. */
  key: string
  label: string
  tooltip?: string
  /** Of the node's element: a `details` for a branch, an `li` for every other node. */
  className?: string
  /** Of the one row that shows the label. */
  rowClass?: string
  /** Data values of the node's element. */
  data?: Record<string, string>
  /** Given for a branch. Called when it opens, and whenever the tree is shown anew while it is open. */
  children?: () => TreeNode[] | Promise<TreeNode[]>
  startsOpen?: boolean
  /**
   * A branch among many rows. It is an `li` like them, and gets its `details` when it opens for the first time;
   * with `data`, which others may look for, it has it from the start.
   */
  isListItem?: boolean
  chevronTooltip?: string
  /** Run by a click or Enter. A branch without it opens and closes. */
  activate?: () => void
  /** Takes window coordinates. */
  openMenu?: (x: number, y: number) => void
  /** What other keys do, by name: `Delete`. */
  keys?: Record<string, () => void>
}

export interface Tree {
  element: HTMLElement
  /**
   * Shows these nodes. While the subject stays the same, only rows that differ are touched and open nodes stay
   * open; another subject starts closed and at its top.
   */
  show(subject: string, nodes: TreeNode[]): void
  /** Asks one branch again for its children; the path are the keys from the top. */
  refresh(path: string[]): void
  /** Takes a node away at once, before its branch has been asked again. */
  remove(path: string[]): void
  /**
   * Opens a branch and lets the user type a name in a row above its children. Null when there is no new name:
   * Escape, blanks or the old one.
   */
  promptName(path: string[], text?: string): Promise<string | null>
  /** Moves the focus to the row where it was last. */
  focus(): void
  /** Makes a node the present one, as soon as its branch has it. */
  goTo(path: string[]): void
}

/** One node as it stands in the page. */
interface Item {
  node: TreeNode
  parent: Item | null
  depth: number
  element: HTMLElement
  row: HTMLElement
  details: HTMLDetailsElement | null
  children: Item[]
  /** Hold those children that are list items. */
  lists: HTMLUListElement[]
  /** The children are those that the node has now. */
  isLoaded: boolean
  latest?: ReturnType<typeof createLatest>
}

/** The browser lays out so many rows together, and only when they come near the screen. */
const LIST_ROWS = 50

/** Most answers are there before anyone could read that they are awaited. */
const LOADING_MS = 100

/** A tree of any size: rows exist once their branch has been opened, and cost next to nothing off the screen. */
export function createTree(label: string): Tree {
  const element = h('div', { className: 'tree', role: 'tree', ariaLabel: label })
  const root = newItem({ key: '', label }, null, element)
  const itemOfRow = new WeakMap<Element, Item>()
  const typeAhead = createTypeAhead()
  let shownSubject: string | undefined
  /** The row that the Tab key reaches. */
  let current: Item | undefined
  /** The node to go to, until the user goes elsewhere. */
  let awaited: string[] | undefined

  element.addEventListener('click', (event) => {
    const item = itemAt(event)
    if (!item) return
    // A summary would open and close by itself.
    event.preventDefault()
    const isOnChevron = (event.target as Element).closest('.tree-chevron') !== null
    if (isOnChevron) setOpen(item, !isOpen(item))
    else activate(item)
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
  // Not only this code opens a `details`: so does the browser's own search in the page.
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
    show(subject, nodes) {
      const isNew = subject !== shownSubject
      shownSubject = subject
      // Before the change, or the browser would have to lay out everything for it.
      if (isNew) element.scrollTop = 0
      showChildren(root, nodes, isNew)
    },
    refresh(path) {
      const item = find(path)
      if (item) reload(item)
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

  /** Brings the children of a branch to what `nodes` say. Rows whose node has gone on being there are kept. */
  function showChildren(parent: Item, nodes: TreeNode[], startAnew = false) {
    const goal = awaited
    const kept = new Map(startAnew ? [] : parent.children.map((child) => [child.node.key, child]))
    const children = nodes.map((node) => {
      const old = kept.get(node.key)
      if (!old || !isSameKind(old.node, node)) return createItem(node, parent)
      kept.delete(node.key)
      update(old, node)
      return old
    })
    setChildren(parent, children)
    if (goal) goTo(goal)
  }

  function setChildren(parent: Item, children: Item[]) {
    const before = parent.children
    parent.children = children
    keepFocus(parent, before, () => {
      const still = new Set(parent.children)
      for (const child of before) if (!still.has(child)) child.element.remove()
      arrange(parent)
    })
  }

  function createItem(node: TreeNode, parent: Item): Item {
    const item = newItem(node, parent, element)
    draw(item, node.children !== undefined && (!node.isListItem || node.data !== undefined))
    if (node.startsOpen) setOpen(item, true)
    return item
  }

  function draw(item: Item, asDetails: boolean) {
    const { node, depth } = item
    item.row = blankRow(asDetails ? 'summary' : 'li', depth, node)
    item.row.append(node.label)
    itemOfRow.set(item.row, item)
    item.details = asDetails ? h('details', {}, item.row) : null
    item.element = item.details ?? item.row
    if (item.details && node.isListItem) item.element = h('li', { role: 'none' }, item.details)
    else if (item.details) item.element.style.setProperty('--depth', `${depth}`)
    if (node.data) Object.assign((item.details ?? item.element).dataset, node.data)
    dress(item)
  }

  /** Sets what may change while the row stays, but for the label. */
  function dress({ node: { className, rowClass, tooltip }, row, element }: Item) {
    if (element !== row) element.className = className ?? ''
    const own = element === row && className ? ` ${className}` : ''
    row.className = `row${own}${rowClass ? ` ${rowClass}` : ''}${row.ariaSelected ? ' selected' : ''}`
    row.title = tooltip ?? ''
  }

  function update(item: Item, node: TreeNode) {
    const { label, tooltip, className, rowClass } = item.node
    item.node = node
    if (label !== node.label) item.row.lastChild!.textContent = node.label
    if (tooltip !== node.tooltip || className !== node.className || rowClass !== node.rowClass) dress(item)
    reload(item)
  }

  function reload(item: Item) {
    item.isLoaded = false
    if (isOpen(item)) void load(item)
  }

  /** Puts the elements of the children in their order; list items stand together in lists. */
  function arrange(parent: Item) {
    const spare = parent.lists
    /** Lists with their rows, and sections with none. */
    const blocks = new Map<HTMLElement, HTMLElement[]>()
    let rows: HTMLElement[] | undefined
    parent.lists = []
    for (const { element } of parent.children) {
      if (element instanceof HTMLDetailsElement) {
        blocks.set(element, [])
        rows = undefined
        continue
      }
      if (!rows || rows.length === LIST_ROWS) {
        const list = spare.shift() ?? h('ul', { role: 'none' })
        parent.lists.push(list)
        rows = []
        blocks.set(list, rows)
      }
      rows.push(element)
    }
    for (const list of parent.lists) {
      const rows = blocks.get(list)!
      list.style.setProperty('--depth', `${parent.depth + 1}`)
      list.style.setProperty('--rows', `${rows.length}`)
      putInOrder(list, rows)
    }
    for (const list of spare) list.remove()
    putInOrder(parent.details ?? parent.element, [...blocks.keys()])
  }

  /** The focus stays on its row; when that is gone, it goes to the one that has taken its place. */
  function keepFocus(parent: Item, before: Item[], change: () => void) {
    const hadFocus = current !== undefined && document.activeElement === current.row
    let lost = current
    while (lost && lost.parent !== parent) lost = lost.parent ?? undefined
    const at = lost ? before.indexOf(lost) : -1
    change()
    if (lost && !parent.children.includes(lost)) {
      const next = parent.children[Math.min(at, parent.children.length - 1)] ?? parent
      current = next === root ? undefined : next
    }
    current ??= root.children[0]
    if (!current) return
    current.row.tabIndex = 0
    if (hadFocus && document.activeElement !== current.row) current.row.focus({ preventScroll: true })
  }

  function goTo(path: string[]) {
    const item = find(path)
    if (!item) awaited = path
    else if (element.contains(document.activeElement)) focusRow(item)
    else select(item)
  }

  function select(item: Item) {
    awaited = undefined
    if (current) {
      current.row.tabIndex = -1
      current.row.ariaSelected = null
      current.row.classList.remove('selected')
    }
    current = item
    item.row.tabIndex = 0
    item.row.ariaSelected = 'true'
    item.row.classList.add('selected')
  }

  function activate(item: Item) {
    if (item.node.activate) item.node.activate()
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
    // The Tab key couldn't reach a row that is folded away.
    else if (isInside(current, item)) {
      if (current!.row === document.activeElement) focusRow(item)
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
      const waiting = setTimeout(() => {
        if (item.children.length === 0) showChildren(item, [messageNode('loading...')])
      }, LOADING_MS)
      nodes = await nodes.catch((error) => {
        // The next opening asks again.
        if (isCurrent()) item.isLoaded = false
        return [messageNode(messageOf(error))]
      })
      clearTimeout(waiting)
    }
    if (isCurrent()) showChildren(item, nodes)
  }

  function focusRow(item: Item | undefined) {
    // The browser alone would scroll the row to the middle.
    item?.row.focus({ preventScroll: true })
    item?.row.scrollIntoView({ block: 'nearest' })
  }

  function handleKey(event: KeyboardEvent) {
    const item = itemAt(event)
    if (!item || event.ctrlKey || event.altKey || event.metaKey) return
    const items = [...visibleBelow(root)]
    const at = items.indexOf(item)
    const own = item.node.keys?.[event.key]
    const labels = items.map(({ node }) => node.label)
    const goal = rowIndexForKey(event.key, at, items.length, element) ?? typeAhead(event, labels, at)

    if (own) own()
    else if (goal !== undefined) focusRow(items[goal])
    else if (event.key === 'Enter' || event.key === ' ') activate(item)
    else if (event.key === 'ArrowRight' && item.node.children) {
      if (isOpen(item)) focusRow(item.children[0])
      else setOpen(item, true)
    } else if (event.key === 'ArrowLeft') {
      if (isOpen(item)) setOpen(item, false)
      else if (item.parent !== root) focusRow(item.parent!)
    } else return
    event.preventDefault()
  }

  async function promptName(path: string[], text = ''): Promise<string | null> {
    const parent = find(path)
    if (!parent?.node.children) return null
    setOpen(parent, true)
    parent.details!.querySelector(':scope > .tree-prompt')?.remove()
    return new Promise((resolve) => {
      const input = createNameField(text, (name, byKey) => {
        prompt.remove()
        if (byKey) focusRow(current)
        resolve(name)
      })
      const prompt = h('ul', { className: 'tree-prompt', role: 'none' }, h('li', { className: 'row' }, input))
      prompt.style.setProperty('--depth', `${parent.depth + 1}`)
      parent.row.after(prompt)
      input.focus()
      input.select()
    })
  }
}

const blankRows = new Map<string, HTMLElement>()

/** A row without its label. Copying one takes a fraction of the time that making one takes. */
function blankRow(tag: 'summary' | 'li', depth: number, { children, chevronTooltip = '' }: TreeNode) {
  const kind = `${tag} ${depth} ${children ? chevronTooltip : null}`
  let blank = blankRows.get(kind)
  if (!blank) {
    blank = h(tag, { className: 'row', role: 'treeitem', ariaLevel: `${depth + 1}`, tabIndex: -1 })
    if (children) {
      blank.ariaExpanded = 'false'
      blank.append(h('span', { className: 'tree-chevron', title: chevronTooltip }))
    }
    blankRows.set(kind, blank)
  }
  return blank.cloneNode(true) as HTMLElement
}

/** A dim row that only tells something. */
export function messageNode(label: string): TreeNode {
  return { key: `message ${label}`, label, rowClass: 'tree-message' }
}

/** Enter accepts the name, as does leaving the field; `onEnd` is called once, with null for none or the old one. */
function createNameField(text: string, onEnd: (name: string | null, byKey: boolean) => void) {
  let isOver = false
  const end = (name: string | null, byKey: boolean) => {
    if (isOver) return
    isOver = true
    onEnd(name && name !== text ? name : null, byKey)
  }
  const input = h('input', {
    value: text,
    spellcheck: false,
    ariaLabel: 'Name',
    onblur: () => end(input.value.trim(), false),
    onkeydown(event) {
      event.stopPropagation()
      if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return
      // The rest of this key press would go to the row that gets the focus.
      event.preventDefault()
      end(event.key === 'Enter' ? input.value.trim() : null, true)
    },
  })
  return input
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

function isSameKind(a: TreeNode, b: TreeNode) {
  return !a.children === !b.children && a.isListItem === b.isListItem
}

function isInside(item: Item | null | undefined, ancestor: Item): boolean {
  return item?.parent ? item.parent === ancestor || isInside(item.parent, ancestor) : false
}

function* visibleBelow(item: Item): Generator<Item> {
  for (const child of item.children) {
    yield child
    if (isOpen(child)) yield* visibleBelow(child)
  }
}

/** Makes the elements the last ones of `parent`, in this order. Those in place aren't touched. */
function putInOrder(parent: HTMLElement, elements: HTMLElement[]) {
  // Many at once cost less than one by one.
  if (elements.every((element) => element.parentElement !== parent)) return parent.append(...elements)
  let next: HTMLElement | null = null
  for (const element of elements.toReversed()) {
    if (element.parentElement !== parent || element.nextSibling !== next) parent.insertBefore(element, next)
    next = element
  }
}
