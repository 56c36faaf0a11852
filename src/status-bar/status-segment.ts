import './status-bar.css'
import { h } from '../dom/h'
import type { StatusTone } from './status-texts'

/** Creates a status-bar segment: a button if it has a click handler, a span otherwise. */
export function createStatusSegment(id: string, title: string, onclick?: () => void): HTMLElement {
  const segment = onclick ? h('button', { type: 'button', onclick }) : h('span')
  return Object.assign(segment, { id, title, className: 'status-segment' })
}

export function showStatus(segment: HTMLElement, text: string, tone?: StatusTone): void {
  segment.textContent = text
  segment.className = tone ? `status-segment ${tone}` : 'status-segment'
}
