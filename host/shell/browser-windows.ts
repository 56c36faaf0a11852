import { createEmitter } from '@tarn-forge/common/emitter'
import type { Protocol } from 'devtools-protocol'
import type { Browser } from './browser'
import type { WindowOptions } from './desktop-shell'
import type { DevtoolsSession } from './devtools'
import { emptyPage } from './page-server'
import { type BrowserWindow, createShellWindow } from './shell-window'
import { createZoom } from './zoom'

type Target = Protocol.Target.TargetInfo
export type FirstWindow = Pick<WindowOptions, 'width' | 'height' | 'background'>

export interface BrowserWindows {
  open(options: WindowOptions): Promise<BrowserWindow>
  /** In the order they were opened. */
  all(): BrowserWindow[]
  focused(): BrowserWindow | null
  /** The window that the user turned to last, whether the application has the focus or not. */
  latest(): BrowserWindow | undefined
  onOpened(listener: (window: BrowserWindow) => void): () => void
  onAllClosed(listener: () => void): () => void
  endBrowser(): Promise<void>
  /** At once, from an exit handler. */
  killBrowser(): void
}

interface Dependencies {
  /** Starts a browser, which comes with one window. */
  launch(first: FirstWindow): Promise<Browser>
  pageAddress: string
  overlayScript: string
  zoomFolder: string
  /** Where a page wanted to go in a window of its own. */
  openLink(address: string): void
  /** The browser has ended by itself and took open windows with it. */
  crashed(how: string): void
}

/** A window of the browser that nothing is shown in yet. */
interface Place extends RunningBrowser {
  target: Target
  page: DevtoolsSession
}

interface RunningBrowser {
  browser: Browser
  setZoom: ReturnType<typeof createZoom>
  /** The window that the browser came with, until somebody takes it. */
  spareWindow: Promise<Target> | null
}

const OPEN_TIMEOUT_MS = 10_000

export function createBrowserWindows(
  first: FirstWindow,
  { launch, pageAddress, overlayScript, zoomFolder, openLink, crashed }: Dependencies,
): BrowserWindows {
  const opened = createEmitter<[BrowserWindow]>()
  const allClosed = createEmitter<[]>()
  const pageCreated = createEmitter<[Target]>()

  const windows = new Map<string, BrowserWindow>()
  /** The targets that we asked for, from their first sign of life. */
  const ours = new Set<string>()
  /** The pages that can open another window. */
  const openers = new Map<string, DevtoolsSession>()
  /** The window used last stands last. */
  let byUse: BrowserWindow[] = []
  let hasFocus = true
  let onTop: BrowserWindow | undefined
  let lastId = 0
  let isEnding = false

  let started: Browser | undefined
  let running = start(first)
  let lastPlace: Promise<unknown> = running

  async function start(first: FirstWindow): Promise<RunningBrowser> {
    const browser = await launch(first)
    started = browser
    const { devtools } = browser
    devtools.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'page') pageCreated.emit(targetInfo)
    })
    devtools.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (targetInfo.type === 'page' && !ours.has(targetInfo.targetId)) refuseWindow(browser, targetInfo)
    })
    devtools.on('Target.targetDestroyed', ({ targetId }) => {
      ours.delete(targetId)
      openers.delete(targetId)
      windows.get(targetId)?.gone()
    })
    browser.ended.then((how) => {
      if (openers.size > 0 && !isEnding) crashed(how)
    })
    const spareWindow = nextPage()
    const origin = new URL(pageAddress).origin
    await Promise.all([
      devtools.send('Target.setDiscoverTargets', { discover: true }),
      devtools.send('Browser.grantPermissions', {
        origin,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
    ])
    return { browser, spareWindow, setZoom: createZoom(devtools, zoomFolder) }
  }

  function nextPage(openerId?: string) {
    return new Promise<Target>((resolve, reject) => {
      const timeout = setTimeout(() => reject(new Error('the browser opened no window')), OPEN_TIMEOUT_MS)
      const stop = pageCreated.on((target) => {
        if (target.openerId !== openerId) return
        ours.add(target.targetId)
        clearTimeout(timeout)
        stop()
        resolve(target)
      })
    })
  }

  /** A link in a new window, or a browser window that a key brought up: neither belongs to the application. */
  function refuseWindow({ devtools }: Browser, { targetId, url }: Target) {
    if (!/^(https?|file|blob|data|chrome:\/\/new)/.test(url)) return
    devtools.send('Target.closeTarget', { targetId }).catch(() => {
      // News of a window may come when it has closed already.
    })
    if (/^https?:/.test(url) && new URL(url).origin !== new URL(pageAddress).origin) openLink(url)
  }

  async function findPlace(options: WindowOptions): Promise<Place> {
    const current = await running
    const { devtools } = current.browser
    const spare = current.spareWindow
    current.spareWindow = null
    const openerId = byUse.at(-1)?.targetId ?? [...openers.keys()].at(-1)
    if (!spare && !openerId) {
      // Without an opener a browser gives only windows with tabs; a new one comes with a window of our kind.
      await current.browser.close()
      running = start(options)
      return findPlace(options)
    }
    const target = await (spare ?? openPopup(openerId!, options))
    const page = await devtools.attach(target.targetId)
    openers.set(target.targetId, page)
    return { ...current, target, page }
  }

  async function openPopup(openerId: string, { background }: WindowOptions): Promise<Target> {
    const open = () =>
      openers.get(openerId)!.send('Runtime.evaluate', {
        expression: `void window.open(${JSON.stringify(emptyPage(background))}, '_blank', 'popup,noopener')`,
        userGesture: true,
      })
    // The opener may be between two documents, and has none that could run a script.
    const [target] = await Promise.all([nextPage(openerId), open().catch(open)])
    return target
  }

  async function open(id: number, options: WindowOptions, place: Promise<Place>) {
    const { browser, setZoom, target, page } = await place
    const alike = [...windows.values()].filter(({ size }) => size.width === options.width)
    const window = await createShellWindow(id, target, options, {
      devtools: browser.devtools,
      page,
      pageAddress,
      overlayScript,
      position: alike.length,
      setZoom,
    })
    windows.set(target.targetId, window)
    byUse.push(window)
    window.onOverlayMessage(({ kind }) => {
      if (kind === 'blurred' && window === byUse.at(-1)) hasFocus = false
    })
    window.onFocused(() => {
      if (!window.isOpen) return // the last word of a page that is going
      hasFocus = true
      byUse = [...byUse.filter((other) => other !== window), window]
    })
    window.onClosed(() => {
      windows.delete(target.targetId)
      openers.delete(target.targetId)
      byUse = byUse.filter((other) => other !== window)
      // Whoever waits for this one window hears of it first.
      if (windows.size === 0) queueMicrotask(allClosed.emit)
    })
    // A browser can't keep a window on top; but at least a new one doesn't hide it.
    if (options.alwaysOnTop) onTop = window
    if (onTop?.isOpen) onTop.focus()
    opened.emit(window)
    return window
  }

  return {
    open(options) {
      // One after the other: a new window needs the one before it as its opener.
      const place = lastPlace.then(() => findPlace(options))
      lastPlace = place.catch(() => {})
      return open(++lastId, options, place)
    },
    all: () => [...windows.values()].sort((one, other) => one.id - other.id),
    focused: () => (hasFocus ? (byUse.at(-1) ?? null) : null),
    latest: () => byUse.at(-1),
    onOpened: opened.on,
    onAllClosed: allClosed.on,
    async endBrowser() {
      isEnding = true
      await started?.close()
    },
    killBrowser() {
      isEnding = true
      started?.kill()
    },
  }
}
