import './toast.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'

type ToastKind = 'info' | 'error'

const INFO_MS = 4000
/** An error asks to be read twice. */
const ERROR_MS = 8000

let hook: ((kind: ToastKind, text: string) => void) | undefined
let shown: HTMLElement | undefined
let removal = 0

/** Tells the user something in passing; a new toast takes the place of the one on screen. */
export function showToast(text: string, kind: ToastKind = 'info'): void {
  try {
    hook?.(kind, text)
  } catch (error) {
    reportUnexpected(error)
  }
  clearTimeout(removal)
  shown?.remove()
  const toast = h(
    'div',
    { className: `xpp-toast ${kind}`, role: kind === 'error' ? 'alert' : 'status' },
    text,
  )
  document.body.append(toast)
  shown = toast
  removal = window.setTimeout(() => toast.remove(), kind === 'error' ? ERROR_MS : INFO_MS)
}

/** The one listener that hears of every toast: the history of the task center. */
export function setToastHook(listener: (kind: ToastKind, text: string) => void): void {
  hook = listener
}
