/*
 * Opens workbench windows and coordinates them with the splash. A window is created hidden,
 * connected to the router, given its event handlers and only then loaded; it is shown once it is
 * ready. It counts as loaded after its page has arrived, while a failed load destroys it and
 * leaves the message on the splash.
 */
import { readFileSync } from 'node:fs'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { chosenTheme, type Theme } from '@tarn-forge/common/theme'
import { builtFile } from '../app-folder'
import type { HostContext } from '../host-context'
import type { MessageOptions, ShellWindow } from '../shell/desktop-shell'
import type { Splash } from '../splash/splash'

interface WorkbenchWindows {
  /** Opens a workbench window. Resolves when its page has loaded; rejects when it can't be loaded. */
  open(): Promise<ShellWindow>
  /** The open workbench windows whose page has loaded. The splash is not among them. */
  loaded(): ShellWindow[]
}

const CRASH_NOTICE: MessageOptions = {
  type: 'error',
  title: 'Tarnforge',
  message: 'This window crashed and has been reloaded.',
  detail: 'Its unsaved text is back in the editor. Saved files are not affected.',
  buttons: ['OK'],
}

export function createWorkbenchWindows(
  { shell, router, settings, selfTest }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'selfTest'>,
  { splash }: { splash: Splash },
): WorkbenchWindows {
  const address = selfTest ? `${shell.pageAddress}?selftest=1` : shell.pageAddress
  // Weak, so that this set doesn't keep a closed window in memory. Such a set can't be enumerated,
  // which is why `loaded` filters the shell's windows instead.
  const loaded = new WeakSet<ShellWindow>()

  return {
    loaded: () => shell.windows().filter((window) => loaded.has(window)),
    async open() {
      const theme = chosenTheme(settings.load())
      const window = await shell.openWindow({
        width: 1280,
        height: 800,
        minWidth: 800,
        minHeight: 600,
        background: theme === 'light' ? '#ffffff' : '#1e1e1e',
        title: 'Tarnforge',
        hidden: true,
        preload: bridgeScript({ platform: process.platform, runtime: process.versions.node, theme }),
      })
      router.connect(window)
      window.onMaximizedChanged((maximized) => router.push(window, 'win:maximized-changed', maximized))
      window.onReloadedAfterCrash(() => void shell.showMessage(CRASH_NOTICE, window))
      // A self-test closes the splash at once, without waiting for it to be dismissed.
      window.onReadyToShow(() => {
        if (selfTest) splash.close()
        else splash.setReady()
        window.show()
      })
      // After a failed load, the dismissal quits the application. Otherwise it brings the window
      // to the front, unless that has been closed in the meantime.
      splash.onDismiss(() => {
        if (splash.hasFailed()) void shell.quit()
        else if (window.isOpen) {
          window.show()
          window.focus()
        }
      })
      try {
        await window.load(address)
      } catch (error) {
        splash.setFailed(`Startup failed — ${messageOf(error)}. Click or press Enter to quit.`)
        window.destroy()
        throw error
      }
      loaded.add(window)
      return window
    },
  }
}

/** Returns the preload script that defines `tarnForge` in a page, with the host's platform details embedded. */
function bridgeScript(hostInfo: { platform: string; runtime: string; theme?: Theme }): string {
  const script = readFileSync(builtFile('bridge-script.js'), 'utf8')
  // The braces confine the constant to this block, where the script can read it. The line break
  // before the last brace keeps a trailing line comment in the script from swallowing it.
  return `{ const __TARN_FORGE_HOST__ = ${JSON.stringify(hostInfo)};\n${script}\n}`
}
