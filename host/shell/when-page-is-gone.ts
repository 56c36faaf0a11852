import type { ShellWindow } from './desktop-shell'

/** Calls the listener once, when the window closes or reloads. Returns an unsubscribe function. */
export function whenPageIsGone(window: ShellWindow, listener: () => void): () => void {
  const unsubscribes = window.isOpen ? [window.onUnloaded(notify), window.onClosed(notify)] : []
  if (!window.isOpen) listener()
  return unsubscribeAll

  function unsubscribeAll() {
    for (const unsubscribe of unsubscribes) unsubscribe()
  }

  function notify() {
    unsubscribeAll()
    listener()
  }
}
