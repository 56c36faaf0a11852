import './collapsible-section.css'
import { h } from '../dom/h'

/** A section that its heading collapses and expands; initially expanded. */
export function collapsibleSection(id: string, title: string, ...content: HTMLElement[]): HTMLDetailsElement {
  return h(
    'details',
    { id, className: 'collapsible-section', open: true },
    h('summary', {}, h('span', { className: 'chevron' }), title),
    ...content,
  )
}
