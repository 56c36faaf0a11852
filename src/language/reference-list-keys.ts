import { listen } from '../dom/listen'
import type { CodeEditor } from '../editor/editor-types'

/**
 * The code editor's list of references wants Enter to show a place and a double click to open it. Here the arrow
 * keys show it and Enter opens it, so that the list needs no mouse.
 */
export function addReferenceListKeys(activeEditor: () => CodeEditor): void {
  listen(
    window,
    'keydown',
    (event) => {
      const list = event.isTrusted && (event.target as Element).closest('.ref-tree')
      if (!list) return
      if (event.key === 'Enter' && focusedPlace(list)) {
        event.preventDefault()
        event.stopPropagation()
        activeEditor().trigger('references', 'openReference', null)
      } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
        // Once the list has moved its focus.
        setTimeout(() => {
          if (focusedPlace(list)) event.target!.dispatchEvent(enterKey())
        })
      }
    },
    true,
  )
}

/** None while the focus is on a file, which Enter opens and closes. */
const focusedPlace = (list: Element) => list.querySelector('.monaco-list-row.focused:not([aria-expanded])')

// The list reads the old number of the key.
const enterKey = () => new KeyboardEvent('keydown', { key: 'Enter', keyCode: 13, bubbles: true })
