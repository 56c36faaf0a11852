import { h } from '../dom/h'
import { rowText } from '../dom/shown-text'

const END_LENGTH = 14
/** For the names of an element and its member, which share a row. */
const SHORT_END_LENGTH = 10
/** Many names end like this, so it doesn't distinguish them. */
const COMMON_END = /(?:[._]?Extension)?(?:\.\w{2,5})?$/i
/** How much of the name before its common end a narrow row shows. */
const DISTINCT_LENGTH = 9

/** Whether the name is hardly longer than the end that a narrow row always shows. */
export const fitsAnyRow = (name: string, endLength = END_LENGTH): boolean =>
  name.length <= keptLength(name, endLength) + 2

function keptLength(name: string, endLength: number): number {
  const common = COMMON_END.exec(name)![0].length
  return Math.max(endLength, common && common + Math.min(endLength, DISTINCT_LENGTH))
}

/** Between an element and its method or field, or a model and a type. */
const SEPARATOR = / [›/] /

/**
 * The name in a row. In a narrow row it loses its middle, because long names often differ only at their end;
 * the row's tooltip shows the whole name. Of "Element › member", the element's name is shortened first.
 */
export function rowLabel(name: string, className = '', endLength = END_LENGTH): HTMLElement {
  const text = rowText(name)
  const label = h('span', { className: `row-text ${className}`.trim() }, text)
  if (fitsAnyRow(text, endLength)) return label
  const separator = SEPARATOR.exec(text)
  if (!separator) keepEnd(label, text, endLength)
  else {
    label.classList.add('row-text-member')
    const [between] = separator
    const member = text.slice(separator.index + between.length)
    const owner = rowLabel(text.slice(0, separator.index), '', SHORT_END_LENGTH)
    const end = h('span', {}, between, rowLabel(member, '', SHORT_END_LENGTH))
    label.replaceChildren(owner, end)
  }
  return label
}

/** A path in a row: the file's name, then its folder. */
export function rowPath(path: string, nameStart = path.lastIndexOf('/') + 1): HTMLElement {
  const folder = path.slice(0, Math.max(0, nameStart - 1))
  return h('span', { className: 'row-path' }, rowLabel(path.slice(nameStart)), rowFolder(folder))
}

/** The dim folder after a file's name. In a narrow row it loses its start, before the name is shortened. */
export function rowFolder(folder: string): HTMLElement {
  return h('span', { className: 'row-text row-folder' }, h('bdi', {}, folder))
}

/**
 * The style sheet draws a copy of the text that can be hyphenated after each character, and shows only its first line.
 * The "hyphen" is an ellipsis with the end of the name. So the browser finds the place that fits, without a measurement.
 */
function keepEnd(label: HTMLElement, text: string, endLength: number) {
  const end = text.slice(-Math.min(keptLength(text, endLength), text.length >> 1)).trimStart()
  label.classList.add('row-text-middle')
  // Lines also break at spaces, where no hyphen would be shown.
  label.dataset.breakable = text.replace(/\s/g, '\u00A0').replace(/.(?=.)/gu, '$&\u00AD')
  label.style.hyphenateCharacter = `"…${end.replace(/["\\]/g, '\\$&')}"`
}
