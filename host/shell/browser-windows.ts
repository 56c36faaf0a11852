import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type { Protocol } from 'devtools-protocol'
import type { Browser } from './browser'
import type { FirstWindow, GeometryStore, LaunchedBrowser } from './browser-launcher'
import type { WindowOptions } from './desktop-shell'
import type { DevtoolsSession } from './devtools'
import { emptyPageUrl, SERVER_ORIGIN } from './page-server'
import type { PageStorage } from './page-storage'
import { dotInside, placeWindow, readWorkArea } from './placement'
import { type BrowserWindow, createShellWindow } from './shell-window'
import { openWebAppWindow, UNFRAMED_APP } from './web-app'
import { createZoom } from './zoom'

type Target = Protocol.Target.TargetInfo

export interface BrowserWindows {
  open(options: WindowOptions): Promise<BrowserWindow>
  /** In the order they were opened. */
  all(): BrowserWindow[]
  focused(): BrowserWindow | null
  /** The most recently focused window, even while another application has the focus. */
  latest(): BrowserWindow | undefined
  onOpened(listener: (window: BrowserWindow) => void): () => void
  onAllClosed(listener: () => void): () => void
  closeBrowser(): Promise<void>
  /** Kills the browser synchronously, for use in an exit handler. */
  killBrowser(): void
}

interface Dependencies {
  /** Starts a browser, which opens one initial window. */
  launch(first: FirstWindow): Promise<LaunchedBrowser>
  geometryStore: GeometryStore
  /** The origin of the workbench page, if it isn't that of the browser's windows. */
  developmentOrigin?: string
  /** The number of windows that the application opens at its start. */
  windowsAtStart: number
  overlayScript: string
  zoomFolder: string
  pageStorage: PageStorage
  /** Asked before the last window closes. */
  mayQuit(): Promise<boolean>
  /** Opens an external URL that a page tried to open in a new window. */
  openLink(address: string): void
  /** Called when the browser exits unexpectedly while windows are open. */
  onCrash(reason: string): void
}

/** A browser window that has no page loaded yet. */
interface BlankWindow extends RunningBrowser {
  target: Target
  page: DevtoolsSession
}

interface RunningBrowser {
  browser: LaunchedBrowser
  /** The origin of the pages that the server delivers. */
  origin: string
  setZoom: ReturnType<typeof createZoom>
  /** The browser's initial windows, from back to front, until `open` calls use them. */
  spareWindows: Promise<Target>[]
  /** Resolves when the pages' local storage has its content. */
  storageRestored: Promise<void>
}

/** Opening takes a fraction of a second, but 10 seconds on a machine that is building. */
const OPEN_TIMEOUT_MS = 30_000

export function createBrowserWindows(
  first: FirstWindow,
  {
    launch,
    geometryStore,
    developmentOrigin,
    windowsAtStart,
    overlayScript,
    zoomFolder,
    pageStorage,
    mayQuit,
    openLink,
    onCrash,
  }: Dependencies,
): BrowserWindows {
  const opened = createEmitter<[BrowserWindow]>()
  const allClosed = createEmitter<[]>()
  const pageCreated = createEmitter<[Target]>()

  const windows = new Map<string, BrowserWindow>()
  /** The ids of the targets that the shell itself opened. */
  const ownTargets = new Set<string>()
  /** The foreign windows that are being closed. The browser reports each one several times. */
  const closingTargets = new Set<string>()
  /** The pages that can open another window. */
  const openers = new Map<string, DevtoolsSession>()
  /** Ordered by focus, most recent last. */
  let byFocus: BrowserWindow[] = []
  let hasFocus = true
  let lastId = 0
  let isClosing = false

  let started: Browser | undefined
  let running = start(first, windowsAtStart)
  /** Windows are opened one at a time because each needs an existing window as its opener. */
  const enqueueOpening = createTaskQueue()

  async function start(first: FirstWindow, windowCount: number): Promise<RunningBrowser> {
    const browser = await launch(first)
    started = browser
    const { devtools, webApp } = browser
    const origin = webApp?.origin ?? SERVER_ORIGIN
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      if (!isWindow(targetInfo)) return
      // A key that was pressed before the first page could block it may have opened a window of the browser.
      if (isBrowserPage(targetInfo)) closeForeignWindow(browser, targetInfo)
      else pageCreated.emit(targetInfo)
    })
    devtools.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (isWindow(targetInfo) && !ownTargets.has(targetInfo.targetId))
        closeForeignWindow(browser, targetInfo)
    })
    devtools.on('Target.targetDestroyed', ({ targetId }) => {
      ownTargets.delete(targetId)
      closingTargets.delete(targetId)
      openers.delete(targetId)
      windows.get(targetId)?.markClosed()
    })
    void browser.exited.then((reason) => {
      if (openers.size > 0 && !isClosing) onCrash(reason)
    })
    const spareWindows = [nextPage()]
    await Promise.all([
      devtools.send('Target.setDiscoverTargets', { discover: true }),
      // The launcher has granted an unframed app its permissions. A second call would replace them.
      webApp !== UNFRAMED_APP &&
        devtools.send('Browser.grantPermissions', {
          origin: developmentOrigin ?? origin,
          permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
        }),
    ])
    // Open the windows of the start now, so that the browser is ready when the services are.
    while (webApp === UNFRAMED_APP && spareWindows.length < windowCount) {
      await spareWindows.at(-1)
      spareWindows.push(openUnframed(browser, first.background))
    }
    const storageRestored = restoreStorage(browser, origin, spareWindows[0]!).catch(reportUnexpected)
    return { browser, origin, spareWindows, storageRestored, setZoom: createZoom(devtools, zoomFolder) }
  }

  async function restoreStorage({ devtools }: Browser, origin: string, window: Promise<Target>) {
    const { targetId } = await window
    await pageStorage.restore(await devtools.attach(targetId), origin)
  }

  async function openUnframed({ devtools }: Browser, background: string): Promise<Target> {
    const [target] = await Promise.all([nextPage(), openWebAppWindow(devtools, UNFRAMED_APP, background)])
    return target
  }

  function nextPage(openerId?: string) {
    return new Promise<Target>((resolve, reject) => {
      const timeout = setTimeout(() => reject(new Error('the browser opened no window')), OPEN_TIMEOUT_MS)
      const stop = pageCreated.on((target) => {
        if (target.openerId !== openerId) return
        ownTargets.add(target.targetId)
        clearTimeout(timeout)
        stop()
        resolve(target)
      })
    })
  }

  /** Closes a window that the shell didn't open, such as one from a link or a browser shortcut. */
  function closeForeignWindow({ devtools }: Browser, { targetId, url }: Target) {
    // The address of a new window is known only after its first navigation.
    const isUndecided = url === '' || url === 'about:blank' || url.startsWith('devtools:')
    if (isUndecided || closingTargets.has(targetId)) return
    closingTargets.add(targetId)
    devtools.send('Target.closeTarget', { targetId }).catch(() => {
      // The window may have closed before the event arrived.
    })
    if (/^https?:/.test(url) && ![SERVER_ORIGIN, developmentOrigin].includes(new URL(url).origin))
      openLink(url)
  }

  async function acquireWindow(options: WindowOptions): Promise<BlankWindow> {
    const current = await running
    const { devtools } = current.browser
    const spare = current.spareWindows.pop()
    const openerId = byFocus.at(-1)?.targetId ?? [...openers.keys()].at(-1)
    if (!spare && !openerId) {
      // Without an opener page the browser can only open tabbed windows. Restart it to get an app window.
      await current.browser.close()
      running = start(options, 1)
      return acquireWindow(options)
    }
    const target = await (spare ?? openNext(current, openerId!, options))
    const page = await devtools.attach(target.targetId)
    if (options.preload) {
      await current.storageRestored
      await pageStorage.follow(page)
    }
    openers.set(target.targetId, page)
    return { ...current, target, page }
  }

  const countSameWidth = ({ width }: WindowOptions) =>
    [...windows.values()].filter(({ size }) => size.width === width).length

  async function openNext(
    { browser, origin }: RunningBrowser,
    openerId: string,
    options: WindowOptions,
  ): Promise<Target> {
    // `window.open` would show a notification.
    if (browser.webApp === UNFRAMED_APP) return openUnframed(browser, options.background)
    const opener = openers.get(openerId)!
    const border = geometryStore.border()
    const geometry = { workArea: await readWorkArea(opener), border }
    const bounds = placeWindow(options, geometry, countSameWidth(options))
    // `window.open` takes the size of the page, without the border.
    const page = { ...bounds, width: bounds.width - border.width, height: bounds.height - border.height }
    const { left, top, width, height } = browser.webApp ? dotInside(bounds) : page
    const features = `popup,noopener,left=${left},top=${top},width=${width},height=${height}`
    const open = async () => {
      await opener.send('Runtime.evaluate', {
        expression: `void window.open(${JSON.stringify(emptyPageUrl(origin, options.background))}, '_blank', '${features}')`,
        userGesture: true,
      })
    }
    let hasOpened = false
    const opening = nextPage(openerId).finally(() => {
      hasOpened = true
    })
    // The call fails when the opener navigates, whether or not the script ran. Retry once if it didn't.
    const retry = async () => {
      // The failure can arrive before the new window does. The opener responds only after the script has finished.
      await opener.send('Runtime.evaluate', { expression: '0' })
      if (!hasOpened) await open()
    }
    const [target] = await Promise.all([opening, open().catch(retry)])
    return target
  }

  /** The browser has no always-on-top mode, so call this whenever another window opens or gets the focus. */
  function raiseWindowsOnTop() {
    for (const window of windows.values()) if (window.isAlwaysOnTop) window.focus()
  }

  async function open(id: number, options: WindowOptions, blank: Promise<BlankWindow>) {
    const { browser, origin, setZoom, target, page } = await blank
    const window = await createShellWindow(id, target, options, {
      devtools: browser.devtools,
      page,
      serverOrigin: origin,
      pageOrigin: developmentOrigin ?? origin,
      overlayScript,
      position: countSameWidth(options),
      webApp: browser.webApp,
      setZoom,
      geometryStore,
      isLastWindow: () => windows.size === 1,
      mayQuit,
    })
    windows.set(target.targetId, window)
    byFocus.push(window)
    window.onOverlayMessage(({ kind }) => {
      if (kind === 'blurred' && window === byFocus.at(-1)) hasFocus = false
    })
    window.onFocused(() => {
      if (!window.isOpen) return // a late event from a closing page
      hasFocus = true
      byFocus = [...byFocus.filter((other) => other !== window), window]
      if (!window.isAlwaysOnTop) raiseWindowsOnTop()
    })
    window.onClosed(() => {
      windows.delete(target.targetId)
      openers.delete(target.targetId)
      byFocus = byFocus.filter((other) => other !== window)
      // Deferred so that this window's own `onClosed` listeners run first.
      if (windows.size === 0) queueMicrotask(allClosed.emit)
    })
    raiseWindowsOnTop()
    opened.emit(window)
    return window
  }

  return {
    open(options) {
      const blank = enqueueOpening(() => acquireWindow(options))
      return open(++lastId, options, blank)
    },
    all: () => [...windows.values()].sort((one, other) => one.id - other.id),
    focused: () => (hasFocus ? (byFocus.at(-1) ?? null) : null),
    latest: () => byFocus.at(-1),
    onOpened: opened.on,
    onAllClosed: allClosed.on,
    async closeBrowser() {
      isClosing = true
      pageStorage.flush()
      await started?.close()
    },
    killBrowser() {
      isClosing = true
      started?.kill()
    },
  }
}

/** A page of the browser itself, such as its new tab. */
const isBrowserPage = ({ url }: Target) => /^(chrome|edge):/.test(url)

/** The windows of an isolated web app have a type of their own. */
const isWindow = ({ type }: Target) => type === 'page' || type === 'app'
