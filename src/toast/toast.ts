import './toast.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'
import { messageText } from '../dom/shown-text'

export type ToastKind = 'info' | 'error'

const INFO_MS = 4000
/** Errors stay longer, to leave time to read them. */
const ERROR_MS = 8000
/** Long texts stay longer, too. They mostly consist of names, which take more time than words. */
const MS_PER_CHARACTER = 70
const MAX_MS = 60_000

let hook: ((kind: ToastKind, text: string) => void) | undefined
let shown: HTMLElement | undefined
let removalTimer = 0

/** Shows a short-lived notification, replacing the current one. It stays while the pointer is on it; a click removes it. */
export function showToast(text: string, kind: ToastKind = 'info'): void {
  try {
    hook?.(kind, text)
  } catch (error) {
    reportUnexpected(error)
  }
  clearTimeout(removalTimer)
  shown?.remove()
  const shortest = kind === 'error' ? ERROR_MS : INFO_MS
  const duration = Math.min(Math.max(shortest, text.length * MS_PER_CHARACTER), MAX_MS)
  const toast = h(
    'div',
    {
      className: `xpp-toast ${kind}`,
      role: kind === 'error' ? 'alert' : 'status',
      onpointerenter: () => clearTimeout(removalTimer),
      onpointerleave: () => removeAfter(shortest),
      // A press that selects text is no request to remove it.
      onclick: () => getSelection()?.isCollapsed !== false && toast.remove(),
    },
    messageText(text),
  )
  document.body.append(toast)
  shown = toast
  removeAfter(duration)

  function removeAfter(ms: number) {
    clearTimeout(removalTimer)
    removalTimer = window.setTimeout(() => toast.remove(), ms)
  }
}

/** Sets the single listener that is called for every toast; it feeds the task center's history. */
export function setToastHook(listener: (kind: ToastKind, text: string) => void): void {
  hook = listener
}
