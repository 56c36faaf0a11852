import './row-groups.css'
import { h } from '../dom/h'

const GROUP_SIZE = 50

/** Puts the rows of a long list into groups that the browser lays out only when they come near the screen. */
export function rowGroups(rows: HTMLElement[]): HTMLElement[] {
  const groups: HTMLElement[] = []
  for (let at = 0; at < rows.length; at += GROUP_SIZE) {
    const members = rows.slice(at, at + GROUP_SIZE)
    const group = h('div', { className: 'row-group' }, ...members)
    group.style.setProperty('--rows', String(members.length))
    groups.push(group)
  }
  return groups
}
