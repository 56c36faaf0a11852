import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import type { TreeNode } from './tree'
import { arrange, draw, isInside, isOpen, messageNode, newItem, redraw, type TreeItem } from './tree-items'
import { focusRow, type TreeSelection } from './tree-selection'

/** The delay before "loading..." is shown, so that fast loads do not flicker. */
const LOADING_MS = 100

interface Loading {
  /** The children are up to date, or are being loaded. */
  isDone: boolean
  latest: ReturnType<typeof createLatest>
}

/** Opens and closes a tree's branches, and loads their children. */
export function createTreeBranches(selection: TreeSelection) {
  const itemOfRow = new WeakMap<Element, TreeItem>()
  const loadings = new WeakMap<TreeItem, Loading>()

  return {
    /** Returns the item whose row contains the target of an event. */
    itemOf(target: EventTarget | null): TreeItem | undefined {
      const row = target instanceof Element && target.closest('.row')
      return row ? itemOfRow.get(row) : undefined
    },
    showChildren,
    setChildren,
    setOpen,
    load,
    reload,
  }

  /** Updates the children of a branch to match `nodes`, reusing the rows of `old` whose key is still present. */
  function showChildren(parent: TreeItem, nodes: TreeNode[], old = parent.children) {
    selection.whileLoading(() => {
      const kept = new Map(old.map((child) => [child.node.key, child]))
      const children = nodes.map((node) => {
        const item = kept.get(node.key)
        if (!item || !isSameKind(item.node, node)) return createItem(node, parent)
        kept.delete(node.key)
        redraw(item, node)
        reload(item)
        return item
      })
      setChildren(parent, children)
    })
  }

  function setChildren(parent: TreeItem, children: TreeItem[]) {
    const before = parent.children
    parent.children = children
    selection.keepFocus(parent, before, () => {
      const remaining = new Set(parent.children)
      for (const child of before) if (!remaining.has(child)) child.element.remove()
      arrange(parent)
    })
  }

  function createItem(node: TreeNode, parent: TreeItem): TreeItem {
    const item = newItem(node, parent, parent.element)
    const isPlain = node.isListItem && !node.data && !node.startsOpen
    drawRow(item, node.children !== undefined && !isPlain)
    if (node.startsOpen) setOpen(item, true)
    return item
  }

  function drawRow(item: TreeItem, asDetails: boolean) {
    draw(item, asDetails)
    itemOfRow.set(item.row, item)
  }

  function setOpen(item: TreeItem, open: boolean) {
    const current = selection.current()
    if (!item.details) {
      const plain = item.element
      const hadFocus = document.activeElement === item.row
      drawRow(item, true)
      plain.replaceWith(item.element)
      if (item === current) selection.select(item)
      if (hadFocus) item.row.focus({ preventScroll: true })
    }
    item.details!.open = open
    item.row.ariaExpanded = `${open}`
    if (open) void load(item)
    // The current row is the tree's Tab stop, so it must not be hidden in a closed branch.
    else if (isInside(current, item)) {
      if (current!.row.contains(document.activeElement)) focusRow(item)
      else selection.select(item)
    }
  }

  function reload(item: TreeItem) {
    const loading = loadings.get(item)
    if (loading) loading.isDone = false
    if (isOpen(item)) void load(item)
  }

  async function load(item: TreeItem) {
    const loading = loadings.get(item) ?? { isDone: false, latest: createLatest() }
    loadings.set(item, loading)
    if (loading.isDone) return
    loading.isDone = true
    const isCurrent = loading.latest.begin()
    let nodes = item.node.children!()
    if (nodes instanceof Promise) {
      const loadingTimer = setTimeout(() => {
        if (item.children.length === 0) showChildren(item, [messageNode('loading...')])
      }, LOADING_MS)
      nodes = await nodes.catch((error) => {
        // Retry when the branch is next opened.
        if (isCurrent()) loading.isDone = false
        return [messageNode(messageOf(error))]
      })
      clearTimeout(loadingTimer)
    }
    if (isCurrent()) showChildren(item, nodes)
  }
}

function isSameKind(a: TreeNode, b: TreeNode) {
  return !a.children === !b.children && a.isListItem === b.isListItem
}
