// Runs in every page of every window, in a script world of its own, before the page's own code.
import { OVERLAY_SEND, type OverlayMessage } from '../overlay-messages'

const sendText = (globalThis as unknown as Record<string, (text: string) => void>)[OVERLAY_SEND]
const send = (message: OverlayMessage) => sendText?.(JSON.stringify(message))

if (window === window.top) {
  window.addEventListener('focus', () => send({ kind: 'focused' }))
  window.addEventListener('blur', () => send({ kind: 'blurred' }))
  window.addEventListener('resize', () => send({ kind: 'resized' }))
  if (document.hasFocus()) send({ kind: 'focused' })
}
