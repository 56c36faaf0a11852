import type { IDisposable } from 'monaco-editor/editor.js'

/** Returns a function that stores subscriptions and disposes the ones from its previous call. */
export function createSubscriptions(): (...subscriptions: IDisposable[]) => void {
  let current: IDisposable[] = []
  return (...subscriptions) => {
    for (const subscription of current) subscription.dispose()
    current = subscriptions
  }
}
