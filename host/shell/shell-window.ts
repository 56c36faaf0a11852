import { setTimeout as sleep } from 'node:timers/promises'
import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Protocol } from 'devtools-protocol'
import type { GeometryStore } from './browser-launcher'
import type { LeaveGuard, ShellWindow, WindowOptions } from './desktop-shell'
import type { Devtools, DevtoolsSession } from './devtools'
import { connectPage, type PageConnection } from './page-connection'
import { isEmptyPage } from './page-server'
import type { WebApp } from './web-app'
import { createWindowFrame } from './window-frame'

/** A window, with the members that only the shell itself uses. */
export interface BrowserWindow
  extends ShellWindow,
    LeaveGuard,
    Pick<PageConnection, 'sendToOverlay' | 'onOverlayReady' | 'onOverlayMessage'> {
  readonly targetId: string
  readonly hasMenu: boolean
  readonly isAlwaysOnTop: boolean
  /** Only the application's own origin may use the clipboard. */
  readonly showsOwnPage: boolean
  /** Runs a script with emulated focus, which the clipboard API requires. */
  runFocused(script: string): Promise<unknown>
  /** Records that the browser has closed the window. */
  markClosed(): void
  onFocused(listener: () => void): () => void
}

interface Dependencies {
  devtools: Devtools
  page: DevtoolsSession
  /** The base of every relative URL. */
  serverOrigin: string
  /** Only pages of this origin may send messages to the host. */
  pageOrigin: string
  overlayScript: string
  /** How many windows of this size are open already. */
  position: number
  /** The web app that the window belongs to. It is only a dot so far, and gets its size when its page has painted. */
  webApp: WebApp | undefined
  setZoom(windowId: number, factor: number): Promise<void>
  geometryStore: GeometryStore
  isLastWindow(): boolean
  mayQuit(): Promise<boolean>
}

/** Longer than anyone holds a key down. */
const NAVIGATION_RETRY_MS = 60_000
const STOP_CHECK_INTERVAL_MS = 250
const TOOLS_SIZE = { width: 1000, height: 700 }
const ABORTED = 'net::ERR_ABORTED'
const FORBIDDEN = 'net::ERR_BLOCKED_BY_ADMINISTRATOR'

export async function createShellWindow(
  id: number,
  { targetId, url }: Protocol.Target.TargetInfo,
  options: WindowOptions,
  {
    devtools,
    page,
    serverOrigin,
    pageOrigin,
    overlayScript,
    position,
    webApp,
    setZoom,
    geometryStore,
    isLastWindow,
    mayQuit,
  }: Dependencies,
): Promise<BrowserWindow> {
  const readyToShow = createEmitter<[]>()
  const loaded = createEmitter<[]>()
  const reloadedAfterCrash = createEmitter<[]>()
  const closed = createEmitter<[]>()
  const focused = createEmitter<[]>()

  let isOpen = true
  let isAlwaysOnTop = options.alwaysOnTop ?? false
  let title = options.title
  let address = url
  let guard: LeaveGuard | undefined
  /** The window of the developer tools, if it was ever opened. */
  let toolsId = ''

  const reportWhileOpen = (error: unknown) => {
    if (isOpen) reportUnexpected(error)
  }

  const documentLoaded = createEmitter<[loaderId: string]>()
  /** The loader id of the current document; empty for the initial blank page. */
  let currentLoaderId = ''
  let lastLoaded = ''
  /** The kind of the pending navigation. When undefined, a `beforeunload` event means that the window is closing. */
  let navigation: string | undefined
  page.on('Page.frameRequestedNavigation', ({ frameId, reason }) => {
    if (frameId === targetId) navigation = reason
  })
  page.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === targetId) navigation = navigationType
  })
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    navigation = undefined
    address = frame.url
    currentLoaderId = isEmptyPage(frame.url) ? '' : frame.loaderId
  })
  page.on('Page.lifecycleEvent', ({ loaderId, name }) => {
    if (loaderId !== currentLoaderId) return
    if (name === 'firstPaint') readyToShow.emit()
    if (name !== 'load') return
    lastLoaded = loaderId
    documentLoaded.emit(loaderId)
    loaded.emit()
  })
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    const navigationKind = navigation
    navigation = undefined
    handleNativeDialog(type, navigationKind).catch(reportWhileOpen)
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    console.error(`[page] ${exceptionDetails.exception?.description ?? exceptionDetails.text}`)
  })
  const stopWatching = devtools.on('Target.targetCrashed', ({ targetId: crashedId, status, errorCode }) => {
    if (crashedId !== targetId) return
    // The status is "crashed", "killed" or "oom", for example, and the code often the number of a signal.
    reportWhileOpen(
      `The page of the window "${title}" has ended (${status}, code ${errorCode}) and is being reloaded.`,
    )
    reloadPage().then(() => reloadedAfterCrash.emit(), reportWhileOpen)
  })
  closed.on(stopWatching)

  const scripts = { overlay: overlayScript, preload: options.preload }
  const [connection, { windowId }] = await Promise.all([
    connectPage(page, targetId, pageOrigin, scripts),
    devtools.send('Browser.getWindowForTarget', { targetId }),
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Emulation.setDefaultBackgroundColorOverride', { color: toColour(options.background) }),
  ])
  const frame = createWindowFrame(windowId, options, {
    devtools,
    targetId,
    page,
    position,
    webApp,
    setZoom,
    knownBorder: geometryStore.border(),
    onMeasured: geometryStore.remember,
    report: reportWhileOpen,
  })
  if (!options.hidden) readyToShow.on(frame.show)

  connection.onOverlayReady(() => {
    if (guard) connection.sendToOverlay({ kind: 'guard', on: true })
  })
  connection.onOverlayMessage((message) => {
    if (message.kind === 'focused') focused.emit()
    // A window that the browser turned into a tab may be too small for its page to notice the new size.
    if (message.kind === 'resized' || message.kind === 'focused') frame.refresh()
    if (message.kind === 'title-changed') title = message.title
  })

  /** Resolves when the document with this loader id has loaded, or the next document if no id is given. */
  async function untilLoaded(expectedId?: string) {
    if (expectedId === lastLoaded) return
    const closedMessage = 'the window was closed while its page was loading'
    if (!isOpen) throw new Error(closedMessage)
    await new Promise<void>((resolve, reject) => {
      const stopListening = documentLoaded.on((loaderId) => {
        if (expectedId && expectedId !== loaderId) return
        stopListening()
        stopWaiting()
        resolve()
      })
      const stopWaiting = closed.on(() => reject(new Error(closedMessage)))
    })
  }

  async function run(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression: script,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(pageErrorMessage(exceptionDetails))
    return result.value
  }

  /**
   * Escape is the browser's Stop key. The overlay blocks it, but a new window receives keys before its overlay runs,
   * so a load that was stopped is retried.
   */
  async function navigate(url: string) {
    const deadline = Date.now() + NAVIGATION_RETRY_MS
    for (;;) {
      const { errorText, loaderId } = await page.send('Page.navigate', { url })
      if (!errorText && (await finishesLoading(loaderId))) return
      const reason = errorText || ABORTED
      if (reason !== ABORTED || Date.now() > deadline) {
        const hint =
          reason === FORBIDDEN ? `. It needs an exception in the browser's policy URLBlocklist.` : ''
        throw new Error(`${url.slice(0, 200)} can't be loaded (${reason})${hint}`)
      }
    }
  }

  /** False when loading is stopped after the navigation: the document then completes without a load event. */
  async function finishesLoading(loaderId: string | undefined): Promise<boolean> {
    const loading = untilLoaded(loaderId).then(() => true)
    while (!(await Promise.race([loading, sleep(STOP_CHECK_INTERVAL_MS, false)]))) {
      const readyState = await Promise.race([loading, run('document.readyState')])
      if (readyState === 'complete' && currentLoaderId === loaderId) return lastLoaded === loaderId
    }
    return true
  }

  const reloadPage = () => Promise.all([untilLoaded(), page.send('Page.reload')])

  const mayLeave = async () => !isOpen || !guard || (await guard.mayLeave())

  async function reload() {
    if (!(await mayLeave())) return
    guard?.discardUnsaved()
    connection.sendToOverlay({ kind: 'guard', on: false })
    await reloadPage()
  }
  async function close() {
    if (!(await mayLeave())) return
    // Checked only now, because several windows can be closing at once.
    if (isOpen && isLastWindow() && !(await mayQuit())) return
    guard?.discardUnsaved()
    destroy()
  }
  function destroy() {
    if (!isOpen) return
    devtools.send('Target.closeTarget', { targetId }).catch(() => {
      // The window or its browser has already closed.
    })
    markClosed()
  }
  function markClosed() {
    if (!isOpen) return
    isOpen = false
    closed.emit()
  }

  async function handleNativeDialog(type: string, navigationKind: string | undefined) {
    // A native dialog blocks the page, so dismiss it immediately. For `beforeunload` that cancels the action; the
    // shell then asks the leave guard and repeats the action itself.
    await page.send('Page.handleJavaScriptDialog', { accept: type === 'alert' })
    if (type !== 'beforeunload') return
    if (!navigationKind) await close()
    else if (navigationKind.startsWith('reload')) await reload()
  }

  return {
    id,
    targetId,
    hasMenu: options.menu !== false,
    get isOpen() {
      return isOpen
    },
    get isAlwaysOnTop() {
      return isAlwaysOnTop
    },
    get isMaximized() {
      return frame.isMaximized
    },
    get size() {
      return frame.size
    },
    get address() {
      return address
    },
    get showsOwnPage() {
      return address.startsWith(`${pageOrigin}/`)
    },
    get zoomLevel() {
      return frame.zoomLevel
    },
    set zoomLevel(level) {
      frame.zoomLevel = level
    },

    async load(to) {
      connection.sendToOverlay({ kind: 'guard', on: false })
      await navigate(new URL(to, `${serverOrigin}/`).href)
      // Clear the history so that the Back key or mouse button can't return to the blank page.
      page.send('Page.resetNavigationHistory').catch(reportWhileOpen)
    },
    reload,
    show: frame.show,
    focus() {
      page.send('Page.bringToFront').catch(reportWhileOpen)
      focused.emit()
    },
    setAlwaysOnTop(on) {
      isAlwaysOnTop = on
    },
    minimize: () => frame.setState('minimized'),
    maximize: () => frame.setState('maximized'),
    restore: () => frame.setState('normal'),
    resize: frame.resize,
    async toggleDeveloperTools() {
      const { targetInfos } = await devtools.send('Target.getTargets')
      if (targetInfos.some((target) => target.targetId === toolsId)) {
        await devtools.send('Target.closeTarget', { targetId: toolsId })
      } else {
        toolsId = (await devtools.send('Target.openDevTools', { targetId })).targetId
        // A browser that shows web apps opens every window as a dot.
        const { windowId } = await devtools.send('Browser.getWindowForTarget', { targetId: toolsId })
        await devtools.send('Browser.setWindowBounds', { windowId, bounds: TOOLS_SIZE })
      }
    },
    close,
    destroy,
    markClosed,
    mayLeave,
    unsavedState: async () => (await guard?.unsavedState()) ?? '',
    keepUnsaved: async () => guard?.keepUnsaved(),
    discardUnsaved: () => guard?.discardUnsaved(),
    setLeaveGuard(newGuard) {
      guard = newGuard
      connection.sendToOverlay({ kind: 'guard', on: true })
    },

    run,
    async runFocused(script) {
      await page.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      try {
        return await run(script)
      } finally {
        page.send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(reportWhileOpen)
      }
    },
    ...connection,
    onReadyToShow: readyToShow.on,
    onUnloaded: connection.onUnloaded,
    onLoaded: loaded.on,
    onMaximizedChanged: frame.onMaximizedChanged,
    onReloadedAfterCrash: reloadedAfterCrash.on,
    onClosed: closed.on,
    onFocused: focused.on,
  }
}

function pageErrorMessage({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  if (exception?.subtype === 'error') {
    return exception.description!.replace(/^(Uncaught )?Error: /, '').replace(/\n[^\S\n]+at [\s\S]*$/, '')
  }
  return exception && 'value' in exception ? String(exception.value) : text
}

/** Converts "#1e1e1e" to the protocol's colour type. */
function toColour(text: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(text.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}
