import { listen } from '../dom/listen'
import type { CodeEditor } from '../editor/editor-types'

/**
 * In Monaco's references list, Enter previews a reference and only a double click opens it. This makes the
 * arrow keys preview and Enter open, so that the list works without a mouse.
 */
export function addReferenceListKeys(activeEditor: () => CodeEditor): void {
  listen(
    window,
    'keydown',
    (event) => {
      const list = event.isTrusted && (event.target as Element).closest('.ref-tree')
      if (!list) return
      if (event.key === 'Enter' && focusedReference(list)) {
        event.preventDefault()
        event.stopPropagation()
        activeEditor().trigger('references', 'openReference', null)
      } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
        // Wait until the list has handled the key and moved its focus.
        setTimeout(() => {
          if (focusedReference(list)) event.target!.dispatchEvent(enterKey())
        })
      }
    },
    true,
  )
}

/** Returns null while a file row has the focus; Enter expands and collapses those. */
const focusedReference = (list: Element) =>
  list.querySelector('.monaco-list-row.focused:not([aria-expanded])')

// Monaco's list reads the deprecated `keyCode`.
const enterKey = () => new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, bubbles: true })
