/*
 * Shows the bookmarks as a collapsible section with a group of rows per document. Each change
 * event rebuilds the whole list from the bookmarks, so the click handlers don't touch the rows:
 * they change the bookmarks or call `reveal`, and the event brings the result back.
 */
import './bookmarks-view.css'
import { h } from '../dom/h'
import { uriLabelParts } from '../editor/uri-label'
import { iconButton } from '../widgets/buttons'
import { collapsibleSection } from '../widgets/collapsible-section'
import { fileRow } from '../widgets/file-row'
import { closeIcon } from '../widgets/icon'
import { opensDocument } from '../widgets/open-row'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { type Bookmark, groupByDocument } from './bookmark'
import type { Bookmarks } from './bookmarks'

export function createBookmarksView(
  bookmarks: Bookmarks,
  reveal: (uri: string, line: number, takesFocus: boolean) => void,
): HTMLElement {
  const list = h('div')
  addRowKeys(list)
  const show = () => {
    const groups = [...groupByDocument(bookmarks.list())]
    const empty = h('p', { className: 'empty-message' }, 'No bookmarks')
    // Replacing the children removes a focused row from the page, so it is done inside
    // `keepRowFocus`.
    keepRowFocus(list, () =>
      list.replaceChildren(...(groups.length > 0 ? groups.map((group) => buildGroup(...group)) : [empty])),
    )
  }
  bookmarks.onDidChange(show)
  // The event reports later changes only, so the first list is built directly.
  show()
  return collapsibleSection('bookmarks-panel', 'BOOKMARKS', list)

  function buildGroup(uri: string, marked: Bookmark[]) {
    const parts = uriLabelParts(uri)
    const clearButton = iconButton(closeIcon, `Clear bookmarks in ${parts.label}`, {
      tabIndex: -1,
      onclick: () => bookmarks.clearFile(uri),
    })
    return h(
      'div',
      { className: 'bookmark-group' },
      fileRow(uri, parts, clearButton),
      ...marked.map(buildRow),
    )
  }

  function buildRow({ uri, line, number, preview }: Bookmark) {
    // Number 0 keeps its digit, because `??` replaces only null. A blank line has an empty
    // preview, which `||` replaces with a placeholder.
    const row = h(
      'button',
      { type: 'button', className: 'row bookmark', tabIndex: -1, title: preview },
      h('span', { className: 'bookmark-chip' }, String(number ?? '●')),
      h('span', { className: 'bookmark-line' }, `Ln ${line}`),
      h('span', { className: 'row-text' }, preview || '(empty line)'),
    )
    return opensDocument(row, (takesFocus) => reveal(uri, line, takesFocus))
  }
}
