import './file-row.css'
import { h } from '../dom/h'
import { uriLabelParts } from '../editor/uri-label'

/** The heading of what a list shows of one file: its name, the folder in dim letters, and `end` at the right. */
export function fileRow(uri: string, end: HTMLElement): HTMLElement {
  const { label, folder } = uriLabelParts(uri)
  return h(
    'div',
    { className: 'row file-row', title: uri },
    h('span', { className: 'row-text' }, label),
    h('span', { className: 'row-text file-row-folder' }, folder),
    end,
  )
}
