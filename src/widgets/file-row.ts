import './file-row.css'
import { h } from '../dom/h'
import { rowFolder, rowLabel } from './row-label'

/** The header row for one file's entries in a list: file name, dimmed folder, and `end` at the right edge. */
export function fileRow(
  uri: string,
  { label, folder }: { label: string; folder: string },
  end: HTMLElement,
): HTMLElement {
  return h('div', { className: 'row file-row', title: uri }, rowLabel(label), rowFolder(folder), end)
}
