import { setTimeout as sleep } from 'node:timers/promises'
import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { BrowserWindows } from './browser-windows'
import { confirmQuit } from './confirm-quit'
import type { DesktopShell, QuitGuard } from './desktop-shell'

interface Dependencies {
  windows: BrowserWindows
  /** Whether nobody is there to answer questions. */
  isUnattended: boolean
  /** Called when the services have stopped and the browser is closed. */
  releaseAndExit(code: number): void
}

interface QuitHandler
  extends Pick<DesktopShell, 'quit' | 'setQuitGuard' | 'finishBeforeQuit' | 'onQuitDelayed' | 'onWillQuit'> {
  /** Asks the quit guard. */
  mayQuit(): Promise<boolean>
  /** True from when it is certain that the application quits. */
  isQuitting(): boolean
  /** Logs the reason and exits. The result never settles, so callers waiting for a window report nothing more. */
  exitWithError(reason: string): Promise<never>
}

/** Quitting names the work it waits for after this time. */
const QUIT_NOTICE_DELAY_MS = 2_000
/** The services limit their own shutdown to about this time; this only keeps a faulty one from blocking the exit. */
const STOP_TIMEOUT_MS = 5_000
/** With `npm start`, one Ctrl+C arrives as several SIGINTs. */
const SAME_INTERRUPT_MS = 1_000

/** Quits the application when the user, a signal or an error asks for it. Listens to the signals of the process. */
export function createQuitHandler({ windows, isUnattended, releaseAndExit }: Dependencies): QuitHandler {
  const quitDelayed = createEmitter<[work: string]>()
  const runningWork = new Map<Promise<unknown>, string>()
  let quitListeners: (() => unknown)[] = []
  let quitGuard: QuitGuard | undefined
  let isShuttingDown = false
  let quitting: Promise<void> | undefined
  let interruptedAt: number | undefined

  // Never leave the browser running after the host exits.
  process.on('exit', windows.killBrowser)
  process.on('SIGINT', () => void interrupt().catch(reportUnexpected))
  for (const signal of ['SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => void quitWithoutAsking().catch(reportUnexpected))

  function quit() {
    quitting ??= askAndQuit().finally(() => {
      quitting = undefined
    })
    return quitting
  }

  async function askAndQuit() {
    if (!(await confirmQuit(() => [...(quitGuard ? [quitGuard] : []), ...windows.all()]))) return
    for (const window of windows.all()) window.discardUnsaved()
    await shutDown(0)
  }

  /** For when nobody can answer a question. The next start restores the unsaved text. */
  async function quitWithoutAsking() {
    await Promise.all(windows.all().map((window) => window.keepUnsaved()))
    await shutDown(0)
  }

  async function interrupt() {
    if (isUnattended) return quitWithoutAsking()
    if (interruptedAt !== undefined) {
      if (Date.now() - interruptedAt >= SAME_INTERRUPT_MS) await quitWithoutAsking()
      return
    }
    interruptedAt = Date.now()
    const hint = setTimeout(() => {
      if (isShuttingDown) return
      console.log('A window asks before it closes. Press Ctrl+C again to quit now; unsaved changes are kept.')
      windows.latest()?.focus()
    }, SAME_INTERRUPT_MS)
    await quit().finally(() => clearTimeout(hint))
    interruptedAt = undefined
  }

  async function shutDown(code: number) {
    if (isShuttingDown) return
    isShuttingDown = true
    await finishWork().catch(reportUnexpected)
    await Promise.race([stopServices(), sleep(STOP_TIMEOUT_MS)])
    await windows.closeBrowser()
    releaseAndExit(code)
  }

  async function finishWork() {
    if (runningWork.size === 0) return
    // Text that is typed from now on would be lost.
    for (const window of windows.all()) window.destroy()
    const notice = setTimeout(
      () => quitDelayed.emit([...runningWork.values()].join(', ')),
      QUIT_NOTICE_DELAY_MS,
    )
    // Work that ends may have started more, such as the next request of a queue.
    while (runningWork.size > 0) await Promise.allSettled(runningWork.keys())
    clearTimeout(notice)
  }

  /** Stops the newest service first, because it may use the earlier ones. */
  async function stopServices() {
    for (const stop of quitListeners.toReversed()) {
      try {
        await stop()
      } catch (error) {
        reportUnexpected(error)
      }
    }
  }

  return {
    quit,
    setQuitGuard(guard) {
      quitGuard = guard
    },
    mayQuit: async () => !quitGuard || quitGuard.mayLeave(),
    finishBeforeQuit(name, work) {
      runningWork.set(work, name)
      const remove = () => runningWork.delete(work)
      work.then(remove, remove)
      return work
    },
    onQuitDelayed: quitDelayed.on,
    onWillQuit(listener) {
      quitListeners = [...quitListeners, listener]
      return () => {
        quitListeners = quitListeners.filter((other) => other !== listener)
      }
    },
    isQuitting: () => isShuttingDown,
    exitWithError(reason) {
      reportUnexpected(reason)
      void shutDown(1)
      return new Promise(() => {})
    },
  }
}
