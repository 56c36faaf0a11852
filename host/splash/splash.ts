import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'
import {
  createSplashHtml,
  SPLASH_INITIAL_STATUS,
  SPLASH_READY_STATUS,
  SPLASH_SCRIPT,
  SPLASH_WINDOW,
  type SplashCommand,
  splashScript,
} from './splash-page'

/** The small window that shows the start's progress and stays until the user dismisses it. */
export interface Splash {
  /** Opens a new splash without waiting for its window. Updates made meanwhile are shown once it has loaded. */
  open(): void
  /** Shows a start-up milestone. */
  showStatus(text: string): void
  /** From now on a click, Enter or Escape dismisses the splash. */
  setReady(text?: string): void
  /** Does nothing without an open splash, or when the start had succeeded. */
  setFailed(line: string): void
  /** Whether the start failed; also known after the splash is gone. */
  hasFailed(): boolean
  /** Sets the handler that is called when the user dismisses the splash, replacing the previous one. */
  onDismiss(handler: () => void): void
  close(): void
  isSplashWindow(window: ShellWindow): boolean
}

interface OpenSplash {
  /** Missing while the window is being opened. */
  window?: ShellWindow
  /** Its page has loaded. */
  isLoaded: boolean
}

interface SplashState {
  command: SplashCommand
  text: string
}

export function createSplash(shell: Pick<DesktopShell, 'openWindow' | 'publishPage' | 'version'>): Splash {
  let current: OpenSplash | null = null
  let status = SPLASH_INITIAL_STATUS
  let outcome: SplashState | null = null
  let dismissed = () => {}

  async function openWindow(splash: OpenSplash) {
    const window = await shell.openWindow(SPLASH_WINDOW)
    if (current !== splash) return window.destroy()
    splash.window = window
    window.onClosed(() => {
      if (current === splash) current = null
    })
    await window.load(shell.publishPage('splash', createSplashHtml(shell.version, status), SPLASH_SCRIPT))
    splash.isLoaded = true
    await refresh()
  }

  /** Shows the latest state in the page. If that is ready or failed, waits for the user to dismiss it. */
  async function refresh() {
    const splash = current
    if (!splash?.window || !splash.isLoaded) return
    const { command, text }: SplashState = outcome ?? { command: 'showStatus', text: status }
    try {
      await splash.window.run(splashScript(command, text))
    } catch {
      return // the window was closed
    }
    if (command === 'showStatus' || current !== splash) return
    close()
    dismissed()
  }

  function settle(command: SplashCommand, text: string) {
    if (!current || outcome) return
    outcome = { command, text }
    void refresh()
  }

  function close() {
    const closing = current
    current = null
    closing?.window?.destroy()
  }

  return {
    open() {
      close()
      outcome = null
      const splash: OpenSplash = { isLoaded: false }
      current = splash
      openWindow(splash).catch((error: unknown) => {
        if (current !== splash) return // closed while it was opening
        close()
        reportUnexpected(error)
      })
    },
    showStatus(text) {
      status = text
      if (!outcome) void refresh()
    },
    setReady: (text = SPLASH_READY_STATUS) => settle('showReady', text),
    setFailed: (line) => settle('showFailed', line),
    hasFailed: () => outcome?.command === 'showFailed',
    onDismiss(handler) {
      dismissed = handler
    },
    close,
    isSplashWindow: (window) => window === current?.window,
  }
}
