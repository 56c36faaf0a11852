import './file-row.css'
import { h } from '../dom/h'
import { rowText } from '../dom/shown-text'
import { uriLabelParts } from '../editor/uri-label'

/** The header row for one file's entries in a list: file name, dimmed folder, and `end` at the right edge. */
export function fileRow(uri: string, end: HTMLElement): HTMLElement {
  const { label, folder } = uriLabelParts(uri)
  return h(
    'div',
    { className: 'row file-row', title: uri },
    h('span', { className: 'row-text' }, rowText(label)),
    h('span', { className: 'row-text file-row-folder' }, h('bdi', {}, folder)),
    end,
  )
}
