import './collapsible-section.css'
import { h } from '../dom/h'

/** A view with a heading that folds it away; open at first. */
export function collapsibleSection(id: string, title: string, ...content: HTMLElement[]): HTMLDetailsElement {
  return h(
    'details',
    { id, className: 'collapsible-section', open: true },
    h('summary', {}, title),
    ...content,
  )
}
