import { createCleanup } from '@tarn-forge/common/cleanup'
import { optionalCount } from '../bridge/arguments'
import type { Router } from '../bridge/router'
import type { ShellWindow } from '../shell/desktop-shell'

/** How long a build waits for a window that doesn't respond. */
export const SAVE_DIRTY_TIMEOUT_MS = 30_000

/**
 * Returns a function that asks every workbench window to save its documents. It resolves with the number saved
 * once each window has responded, closed or reloaded, or the timeout has passed.
 */
export function startSaveBeforeBuild(
  router: Router,
  workbenchWindows: () => ShellWindow[],
  logLine: (line: string) => void,
): () => Promise<number> {
  const pendingSaves = new Map<unknown, (from: ShellWindow, savedCount: number) => void>()
  let lastToken = 0

  router.handle('build:save-dirty-done', (from, token, savedCount) => {
    pendingSaves.get(token)?.(from, optionalCount(savedCount) ?? 0)
    return true
  })

  return function saveDirtyDocuments() {
    const token = ++lastToken
    const waitingFor = new Set(workbenchWindows())
    if (waitingFor.size === 0) return Promise.resolve(0)

    return new Promise((resolve) => {
      const cleanup = createCleanup()
      let total = 0
      cleanup.add(() => resolve(total))

      function settle(window: ShellWindow, savedCount = 0) {
        if (!waitingFor.delete(window)) return
        total += savedCount
        if (waitingFor.size === 0) cleanup.dispose()
      }

      const timer = setTimeout(() => {
        logLine('save-before-build: page did not answer in time — continuing')
        cleanup.dispose()
      }, SAVE_DIRTY_TIMEOUT_MS).unref()
      cleanup.add(() => clearTimeout(timer))
      pendingSaves.set(token, settle)
      cleanup.add(() => pendingSaves.delete(token))
      for (const window of waitingFor) {
        cleanup.add(window.onClosed(() => settle(window)))
        cleanup.add(window.onUnloaded(() => settle(window)))
        router.push(window, 'build:save-dirty', { token })
      }
    })
  }
}
