import type { IDisposable } from 'monaco-editor/editor.js'

/** For a view that shows one editor at a time: what it listens to there takes the place of what it did before. */
export function createSubscriptions(): (...subscriptions: IDisposable[]) => void {
  let held: IDisposable[] = []
  return (...subscriptions) => {
    for (const subscription of held) subscription.dispose()
    held = subscriptions
  }
}
