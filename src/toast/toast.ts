import './toast.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'
import { messageText } from '../dom/shown-text'

export type ToastKind = 'info' | 'error'

const INFO_MS = 4000
/** Errors stay longer, to leave time to read them. */
const ERROR_MS = 8000

let hook: ((kind: ToastKind, text: string) => void) | undefined
let shown: HTMLElement | undefined
let removalTimer = 0

/** Shows a short-lived notification, replacing the current one. */
export function showToast(text: string, kind: ToastKind = 'info'): void {
  try {
    hook?.(kind, text)
  } catch (error) {
    reportUnexpected(error)
  }
  clearTimeout(removalTimer)
  shown?.remove()
  const toast = h(
    'div',
    { className: `xpp-toast ${kind}`, role: kind === 'error' ? 'alert' : 'status' },
    messageText(text),
  )
  document.body.append(toast)
  shown = toast
  removalTimer = window.setTimeout(() => toast.remove(), kind === 'error' ? ERROR_MS : INFO_MS)
}

/** Sets the single listener that is called for every toast; it feeds the task center's history. */
export function setToastHook(listener: (kind: ToastKind, text: string) => void): void {
  hook = listener
}
