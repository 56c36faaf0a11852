import { findItem, type TreeItem } from './tree-items'
import { setTabStop } from './tree-row-content'

export type TreeSelection = ReturnType<typeof createTreeSelection>

/** The selected row of a tree, which is also the one that the Tab key reaches. */
export function createTreeSelection(root: TreeItem) {
  let current: TreeItem | undefined
  /** The path to select once it has loaded; dropped when the user selects another row. */
  let pendingPath: string[] | undefined

  function select(item: TreeItem) {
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

  function goToItem(item: TreeItem) {
    if (root.element.contains(document.activeElement)) focusRow(item)
    else select(item)
  }

  function goTo(path: string[]) {
    const item = findItem(root, path)
    if (item) goToItem(item)
    else pendingPath = path
  }

  return {
    current: () => current,
    select,
    goToItem,
    /** Selects the row now, or as soon as `whileLoading` has added it. */
    goTo,

    /** Runs work that adds rows. */
    whileLoading(work: () => void) {
      const path = pendingPath
      work()
      if (path) goTo(path)
    },

    /**
     * Runs `change`, which replaces the children `before` of a branch, and keeps the focus on its row; if that row is
     * removed, on the row that takes its place.
     */
    keepFocus(parent: TreeItem, before: TreeItem[], change: () => void) {
      const hadFocus = current?.row.contains(document.activeElement)
      let affectedChild = current
      while (affectedChild && affectedChild.parent !== parent)
        affectedChild = affectedChild.parent ?? undefined
      const at = affectedChild ? before.indexOf(affectedChild) : -1
      change()
      if (affectedChild && !parent.children.includes(affectedChild)) {
        const next = parent.children[Math.min(at, parent.children.length - 1)] ?? parent
        current = next === root ? undefined : next
      }
      current ??= root.children[0]
      if (!current) return
      setTabStop(current.row, true)
      if (hadFocus && !current.row.contains(document.activeElement))
        current.row.focus({ preventScroll: true })
    },
  }
}

export function focusRow(item: TreeItem | undefined): void {
  // focus() alone would scroll the row to the centre.
  item?.row.focus({ preventScroll: true })
  item?.row.scrollIntoView({ block: 'nearest' })
}
