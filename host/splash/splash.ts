import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { DesktopShell, ShellWindow } from '../shell/desktop-shell'
import {
  createSplashHtml,
  SPLASH_INITIAL_STATUS,
  SPLASH_READY_STATUS,
  SPLASH_WINDOW,
  type SplashLook,
  splashScript,
} from './splash-page'

/** The small window that shows the start's progress and stays until the user dismisses it. */
export interface Splash {
  /** Starts over in the booting state. Nobody waits for the window: what comes meanwhile shows as soon as it can. */
  open(): void
  /** A milestone of the start. */
  showStatus(text: string): void
  /** From now on a click, Enter or Escape dismisses the splash. */
  setReady(text?: string): void
  /** Does nothing without an open splash, or when the start had succeeded. */
  setFailed(line: string): void
  /** Whether the start failed; also known after the splash is gone. */
  hasFailed(): boolean
  /** The one handler of the user's dismissal; a new one replaces it. */
  onDismiss(handler: () => void): void
  close(): void
  isOpen(): boolean
  isSplashWindow(window: ShellWindow): boolean
}

interface OpenSplash {
  /** Missing while the window is being opened. */
  window?: ShellWindow
  /** Its page has loaded. */
  shown: boolean
}

interface Shown {
  look: SplashLook
  text: string
}

export function createSplash(shell: Pick<DesktopShell, 'openWindow' | 'version'>): Splash {
  let current: OpenSplash | null = null
  let status = SPLASH_INITIAL_STATUS
  let outcome: Shown | null = null
  let dismissed = () => {}

  async function openWindow(splash: OpenSplash) {
    const window = await shell.openWindow(SPLASH_WINDOW)
    if (current !== splash) return window.destroy()
    splash.window = window
    window.onClosed(() => {
      if (current === splash) current = null
    })
    await window.load(
      `data:text/html;charset=utf-8,${encodeURIComponent(createSplashHtml(shell.version, status))}`,
    )
    splash.shown = true
    await refresh()
  }

  /** Brings the page to the latest state; once that is the last one, waits for the user. */
  async function refresh() {
    const splash = current
    if (!splash?.window || !splash.shown) return
    const { look, text }: Shown = outcome ?? { look: 'showStatus', text: status }
    try {
      await splash.window.run(splashScript(look, text))
    } catch {
      return // the window went away and took its page with it
    }
    if (look === 'showStatus' || current !== splash) return
    close()
    dismissed()
  }

  function settle(look: SplashLook, text: string) {
    if (!current || outcome) return
    outcome = { look, text }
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
      const splash: OpenSplash = { shown: false }
      current = splash
      openWindow(splash).catch((error: unknown) => {
        if (current !== splash) return // closed before it was there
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
    hasFailed: () => outcome?.look === 'showFailed',
    onDismiss(handler) {
      dismissed = handler
    },
    close,
    isOpen: () => current !== null,
    isSplashWindow: (window) => window === current?.window,
  }
}
