/*
 * Builds small DOM pieces and texts for showing the content of a repository. The functions are
 * independent of each other and keep no state between calls.
 */
import { h } from '../dom/h'
import { rowText } from '../dom/shown-text'

export function emptyRow(text: string): HTMLElement {
  return h('li', { className: 'empty-message git-empty' }, text)
}

/** A part of the panel that starts collapsed. */
export function disclosure(
  id: string,
  label: HTMLElement | string,
  content: HTMLElement,
): HTMLDetailsElement {
  const chevron = h('span', { className: 'chevron' })
  const summary = h('summary', { className: 'row' }, chevron, h('span', { className: 'row-text' }, label))
  const element = h('details', { id, className: 'git-disclosure' }, summary, content)
  element.ontoggle = () => {
    // Opening adds content below the summary, possibly out of sight. With "nearest" the view
    // scrolls no further than needed.
    if (element.open) element.scrollIntoView({ block: 'nearest' })
  }
  return element
}

export function commitRow(oid: string, text: string, tooltip: string): HTMLElement {
  const content = h(
    'span',
    { className: 'row-text' },
    h('span', { className: 'git-oid' }, oid),
    ` ${rowText(text)}`,
  )
  return h('li', { className: 'row', title: tooltip }, content)
}

export function fileName(path: string): string {
  // The pattern also matches an empty end, so search() can't give -1: "a/b.txt" gives "b.txt", and
  // "a/" gives "".
  return path.slice(path.search(/[^\\/]*$/))
}
