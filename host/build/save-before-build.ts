import { createCleanup } from '@tarn-forge/common/cleanup'
import { isStringArray } from '@tarn-forge/common/type-guards'
import { optionalCount } from '../bridge/arguments'
import type { Router } from '../bridge/router'
import type { ShellWindow } from '../shell/desktop-shell'

/** How long a build waits for a window that doesn't respond. */
export const SAVE_DIRTY_TIMEOUT_MS = 30_000

export interface SavedBeforeBuild {
  saved: number
  /** The names of files whose unsaved changes the build will not contain. */
  unsaved: string[]
}

/**
 * Returns a function that asks every workbench window to save its documents. It resolves once each window has
 * responded, closed or reloaded, or the timeout has passed.
 */
export function startSaveBeforeBuild(
  router: Router,
  workbenchWindows: () => ShellWindow[],
  logLine: (line: string) => void,
): () => Promise<SavedBeforeBuild> {
  const pendingSaves = new Map<unknown, (from: ShellWindow, answer: SavedBeforeBuild) => void>()
  let lastToken = 0

  router.handle('build:save-dirty-done', (from, token, savedCount, unsaved) => {
    pendingSaves.get(token)?.(from, {
      saved: optionalCount(savedCount) ?? 0,
      unsaved: isStringArray(unsaved) ? unsaved : [],
    })
    return true
  })

  return function saveDirtyDocuments() {
    const token = ++lastToken
    const waitingFor = new Set(workbenchWindows())
    if (waitingFor.size === 0) return Promise.resolve({ saved: 0, unsaved: [] })

    return new Promise((resolve) => {
      const cleanup = createCleanup()
      const total: SavedBeforeBuild = { saved: 0, unsaved: [] }
      cleanup.add(() => resolve(total))

      function settle(window: ShellWindow, { saved, unsaved } = { saved: 0, unsaved: [] as string[] }) {
        if (!waitingFor.delete(window)) return
        total.saved += saved
        total.unsaved.push(...unsaved)
        if (waitingFor.size === 0) cleanup.dispose()
      }

      const timer = setTimeout(() => {
        logLine('save-before-build: page did not answer in time — continuing')
        total.unsaved.push('a window that did not respond')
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
