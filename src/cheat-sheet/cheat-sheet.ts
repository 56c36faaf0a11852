/*
 * Shows the keyboard shortcuts in a modal dialog, grouped by area and filtered as the user types.
 * Each opening builds a new dialog, so the search starts out empty. The `close` variable is the
 * only state: it is set while the dialog is open, and `toggle` decides by it.
 */
import './cheat-sheet.css'
import { pageKeys, type ShortcutRow, shortcutTable } from '../commands/shortcut-table'
import { h } from '../dom/h'
import { openModalDialog } from '../widgets/modal-dialog'
import { filterShortcuts, groupShortcutsByArea } from './filter-shortcuts'

interface CheatSheet {
  toggle(): void
}

/** A dialog that lists all keyboard shortcuts and has a search box. */
export function createCheatSheet(): CheatSheet {
  let close: (() => void) | undefined

  function toggle() {
    if (close) close()
    else open()
  }
  return { toggle }

  function open() {
    // The tab index lets the list take the focus, so it can be scrolled with the keyboard.
    const list = h('div', { className: 'cheat-sheet-list', tabIndex: 0, ariaLabel: 'Shortcuts' })
    const search = h('input', {
      type: 'search',
      className: 'cheat-sheet-search',
      placeholder: 'Search shortcuts (keys or command)…',
      ariaLabel: 'Search shortcuts',
      spellcheck: false,
      oninput: () => list.replaceChildren(...buildList(search.value.trim())),
    })
    list.append(...buildList(''))
    const sheet = h('div', { className: 'cheat-sheet' }, search, list)
    close = openModalDialog({
      id: 'cheat-sheet',
      title: 'Keyboard Shortcuts',
      content: [sheet],
      hasCloseButton: true,
      toggleKeys: pageKeys.cheatSheet,
      hasStatusLine: false,
      // Without this, the next toggle would call the old `close` instead of opening a new dialog.
      onClose: () => {
        close = undefined
      },
    }).close
  }
}

/**
 * An empty query matches every row, so the full list needs no case of its own.
 */
function buildList(query: string): HTMLElement[] {
  const groups = groupShortcutsByArea(filterShortcuts(shortcutTable, query))
  if (groups.length === 0) {
    return [h('p', { className: 'cheat-sheet-empty' }, `No shortcuts match "${query}"`)]
  }
  return groups.map(({ area, rows }) =>
    h(
      'section',
      {},
      h('h3', { className: 'cheat-sheet-area' }, area.toUpperCase(), h('span', {}, `${rows.length}`)),
      ...rows.map(buildRow),
    ),
  )
}

/**
 * A space separates the steps of a chord: "Ctrl+K Z" gives two key boxes, "Ctrl+K" and "Z".
 */
function buildRow({ command, when, keys }: ShortcutRow) {
  return h(
    'div',
    { className: 'cheat-sheet-row' },
    h('span', {}, command, ...(when ? [h('small', {}, ` — ${when}`)] : [])),
    h('span', { className: 'cheat-sheet-keys' }, ...keys.split(' ').map((key) => h('kbd', {}, key))),
  )
}
