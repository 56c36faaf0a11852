import './toolbar.css'
import { h } from '../dom/h'

/** A "divider" is a vertical line; a "spacer" pushes the items after it to the right edge. */
type ToolbarItem = HTMLElement | 'divider' | 'spacer'

/** A row of `toolButton`s, `iconButton`s and fields that wraps when the view is narrow. */
export function createToolbar(label: string, items: ToolbarItem[]): HTMLElement {
  return h(
    'div',
    { className: 'view-toolbar', role: 'toolbar', ariaLabel: label },
    ...items.map((item) =>
      typeof item === 'string' ? h('span', { className: `view-toolbar-${item}` }) : item,
    ),
  )
}
