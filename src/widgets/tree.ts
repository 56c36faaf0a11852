import './tree.css'
import { h } from '../dom/h'
import type { Icon } from './icon'
import { createInlineNameField } from './inline-name-field'
import { rowIndexForKey } from './row-keys'
import { createTreeBranches } from './tree-branches'
import { findItem, isOpen, newItem, type TreeItem, visibleDescendants } from './tree-items'
import { actionAt, type RowContent, replaceRowIcon } from './tree-row-content'
import { createTreeSelection, focusRow } from './tree-selection'
import { createTypeAhead } from './type-ahead'

export { messageNode } from './tree-items'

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

/** A tree of any size: rows are created when their branch opens, and are not laid out while off screen. */
export function createTree(label: string): Tree {
  const element = h('div', { className: 'tree', role: 'tree', ariaLabel: label })
  const root = newItem({ key: '', label }, null, element)
  const selection = createTreeSelection(root)
  const branches = createTreeBranches(selection)
  let shownSubject: string | undefined
  let shownReturns = false
  /** The last subject that returns, while another one is shown. */
  let hidden: { subject?: string; children: TreeItem[]; current?: TreeItem; scrollTop: number } | undefined

  handlePointer()
  keepCurrentInView()
  element.addEventListener('focusin', (event) => {
    const item = branches.itemOf(event.target)
    if (item) selection.select(item)
  })
  const typeAhead = createTypeAhead()
  element.addEventListener('keydown', handleKey)
  // The browser's find-in-page can also open a `details`.
  element.addEventListener(
    'toggle',
    (event) => {
      const item = branches.itemOf((event.target as Element).firstElementChild)
      if (item && isOpen(item) !== (item.row.ariaExpanded === 'true')) branches.setOpen(item, isOpen(item))
    },
    true,
  )

  return {
    element,
    show(subject, nodes, returns = false) {
      if (subject === shownSubject) return branches.showChildren(root, nodes)
      const returning = hidden?.subject === subject ? hidden : undefined
      if (returning) hidden = undefined
      if (shownReturns)
        hidden = {
          subject: shownSubject,
          children: root.children,
          current: selection.current(),
          scrollTop: element.scrollTop,
        }
      shownSubject = subject
      shownReturns = returns
      // Setting scrollTop after the change would force a layout of all new rows.
      element.scrollTop = 0
      branches.showChildren(root, nodes, returning?.children ?? [])
      if (!returning) return
      if (returning.current?.row.isConnected) selection.goToItem(returning.current)
      element.scrollTop = returning.scrollTop
    },
    refresh(path) {
      const listed = path.findLastIndex((_key, index) => findItem(root, path.slice(0, index + 1)))
      if (listed >= 0) branches.reload(findItem(root, path.slice(0, listed + 1))!)
    },
    setIcon(path, icon) {
      const item = findItem(root, path)
      if (!item) return
      item.node = { ...item.node, icon }
      replaceRowIcon(item.row, icon)
    },
    remove(path) {
      const item = findItem(root, path)
      if (item?.parent)
        branches.setChildren(
          item.parent,
          item.parent.children.filter((child) => child !== item),
        )
    },
    promptName,
    focus: () => selection.current()?.row.focus(),
    goTo: selection.goTo,
  }

  function handlePointer() {
    element.addEventListener('click', (event) => {
      const item = branches.itemOf(event.target)
      if (!item) return
      // Prevents the native toggle of a <summary>.
      event.preventDefault()
      const isOnChevron = (event.target as Element).closest('.tree-chevron') !== null
      const action = actionAt(event.target as Element, item.row, item.node)
      if (action) {
        if (!action.disabled) action.run()
      } else if (isOnChevron) branches.setOpen(item, !isOpen(item))
      else activate(item)
    })
    element.addEventListener('dblclick', (event) => {
      if ((event.target as Element).closest('button, .tree-chevron')) return
      const node = branches.itemOf(event.target)?.node
      if (node?.onDoubleClick) node.onDoubleClick()
      else node?.open?.(true)
    })
    // A click takes about 100 ms from press to release, which is enough to load a large branch before it expands.
    element.addEventListener('pointerdown', (event) => {
      const item = branches.itemOf(event.target)
      if (event.button === 0 && item?.details && !item.node.activate && !item.node.open)
        void branches.load(item)
    })
    element.addEventListener('contextmenu', (event) => {
      const openMenu = branches.itemOf(event.target)?.node.openMenu
      if (!openMenu) return
      event.preventDefault()
      openMenu(event.clientX, event.clientY)
    })
  }

  /** Another view that grows, such as the output of a test run, must not cover the row that it is about. */
  function keepCurrentInView() {
    let height = 0
    new ResizeObserver(() => {
      const before = height
      height = element.clientHeight
      const row = height < before ? selection.current()?.row : undefined
      if (!row) return
      const top = row.getBoundingClientRect().top - element.getBoundingClientRect().top
      if (top >= 0 && top < before) row.scrollIntoView({ block: 'nearest' })
    }).observe(element)
  }

  function activate(item: TreeItem, takesFocus = false) {
    if (item.node.open) item.node.open(takesFocus)
    else if (item.node.activate) item.node.activate()
    else if (item.node.children) branches.setOpen(item, !isOpen(item))
  }

  function handleKey(event: KeyboardEvent) {
    const item = branches.itemOf(event.target)
    if (event.ctrlKey || event.altKey || event.metaKey) return
    // Some trees are a Tab stop of their own.
    if (event.target === element && event.key.startsWith('Arrow')) {
      event.preventDefault()
      focusRow(selection.current())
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
      else branches.setOpen(item, true)
    } else if (event.key === 'ArrowLeft') {
      if (isOpen(item)) branches.setOpen(item, false)
      else if (item.parent !== root) focusRow(item.parent!)
    } else return
    event.preventDefault()
  }

  function promptName(path: string[], { text = '', accept, onAccepted }: NamePrompt) {
    const parent = findItem(root, path)
    if (!parent?.node.children) return
    branches.setOpen(parent, true)
    parent.details!.querySelector(':scope > .tree-prompt')?.remove()
    const input = createInlineNameField({
      text,
      ariaLabel: 'Name',
      accept,
      onEnd(name, byKey) {
        prompt.remove()
        if (byKey) focusRow(selection.current())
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

/** The prompt isn't put into the row's list, since a reload of the branch would remove it. */
function placeOver(row: HTMLElement, prompt: HTMLElement) {
  prompt.classList.add('tree-rename')
  prompt.style.top = `${row.getBoundingClientRect().top - prompt.getBoundingClientRect().top}px`
}
