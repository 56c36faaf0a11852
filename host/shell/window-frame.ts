import { createDebounce } from '@tarn-forge/common/debounce'
import { createEmitter } from '@tarn-forge/common/emitter'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type { Protocol } from 'devtools-protocol'
import type { WindowOptions } from './desktop-shell'
import type { Devtools, DevtoolsSession } from './devtools'
import { type Geometry, placeWindow, readWorkArea, type Size } from './placement'
import { poll } from './poll'
import { manifestIdOf, UNFRAMED_APP, type WebApp } from './web-app'

/** Position, size, state and zoom of a window. Sizes refer to the page area, excluding the browser's border. */
interface WindowFrame {
  readonly size: Size
  readonly isMaximized: boolean
  /** Each whole level scales by 1.2. */
  zoomLevel: number
  setState(state: Protocol.Browser.WindowState): void
  /** Gives the window its size if it is still a dot, and brings it back when it is minimised. */
  show(): void
  resize(width: number, height: number): void
  /** Reads the window's bounds again, after the user may have changed them. */
  refresh(): void
  onMaximizedChanged(listener: (maximized: boolean) => void): () => void
}

const ZOOM_STEP = 1.2
/** The codes that Windows gives the keys. */
const ZOOM_KEY_CODES = { '0': 48, '=': 187, '-': 189 }
/** The modifier's bit in the protocol. */
const CTRL = 2
/** The debounce before a window that was dragged below its minimum size is enlarged again. */
const MIN_SIZE_DEBOUNCE_MS = 200
const MAX_BORDER = 64
const RETURN_TIMEOUT_MS = 15_000
/** Resolves when the frame after the next one has been shown, or soon in a page that draws no frames. */
const NEXT_FRAMES = `new Promise((resolve) => {
  setTimeout(resolve, 500)
  requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(resolve, 50)))
})`

interface Dependencies {
  devtools: Devtools
  targetId: string
  page: DevtoolsSession
  /** The web app that the window belongs to, which is only a dot until `show` is called. */
  webApp: WebApp | undefined
  /** How many windows of this size are open already. */
  position: number
  setZoom(windowId: number, factor: number): Promise<void>
  knownBorder: Size
  onMeasured(geometry: Geometry): void
  report(error: unknown): void
}

export function createWindowFrame(
  windowId: number,
  options: WindowOptions,
  { devtools, targetId, page, webApp, position, setZoom, knownBorder, onMeasured, report }: Dependencies,
): WindowFrame {
  const opensSmall = webApp !== undefined
  const maximizedChanged = createEmitter<[boolean]>()
  const minSize =
    options.resizable === false ? options : { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }

  let state: Protocol.Browser.WindowState = 'normal'
  let size: Size = { width: options.width, height: options.height }
  /** What the browser adds around the page; at first, what it added to the last window. */
  let border = knownBorder
  let isBorderMeasured = false
  let zoomLevel = 0
  /** The number of pending zoom changes. While there are any, the zoom that the page reports is outdated. */
  let pendingZooms = 0
  const minimumSizeCheck = createDebounce(() => enqueue(enforceMinSize), MIN_SIZE_DEBOUNCE_MS)

  const setBounds = (bounds: Protocol.Browser.Bounds) =>
    devtools.send('Browser.setWindowBounds', { windowId, bounds })

  const findWindowId = async () => (await devtools.send('Browser.getWindowForTarget', { targetId })).windowId

  /**
   * The menu that an ordinary web app has in its title bar can turn the window into a tab of the browser. The page goes
   * on running there, with its unsaved text, so it only has to move back.
   */
  async function returnFromTab() {
    const tabWindowId = await findWindowId()
    if (!webApp || tabWindowId === windowId) return
    await page.send('PWA.openCurrentPageInApp', { manifestId: manifestIdOf(webApp) })
    const findNewWindow = async () => {
      const id = await findWindowId()
      return id !== tabWindowId && id
    }
    windowId = await poll(findNewWindow, RETURN_TIMEOUT_MS, 'the window stays a tab of the browser')
    await setBounds(placeWindow(size, { workArea: await workArea, border }, position))
  }

  async function measure() {
    const [{ bounds }, { cssLayoutViewport, cssVisualViewport }] = await Promise.all([
      devtools.send('Browser.getWindowBounds', { windowId }),
      page.send('Page.getLayoutMetrics'),
    ])
    const wasMaximized = state === 'maximized'
    state = bounds.windowState ?? 'normal'
    if (wasMaximized !== (state === 'maximized')) maximizedChanged.emit(!wasMaximized)
    if (state === 'minimized') return
    const zoom = cssVisualViewport.zoom ?? 1
    if (!pendingZooms) zoomLevel = Math.round((Math.log(zoom) / Math.log(ZOOM_STEP)) * 10) / 10
    const around = {
      width: bounds.width! - Math.round(cssLayoutViewport.clientWidth * zoom),
      height: bounds.height! - Math.round(cssLayoutViewport.clientHeight * zoom),
    }
    // A larger difference means that the page has not been resized to its window yet.
    if (!isBorderMeasured && Math.max(around.width, around.height) < MAX_BORDER) {
      isBorderMeasured = true
      const isExpected = around.width === border.width && around.height === border.height
      border = around
      if (opensSmall && state === 'normal' && !isExpected) enqueue(centerOnScreen)
    }
    size = { width: bounds.width! - border.width, height: bounds.height! - border.height }
  }

  /** The window normally opens in place. This corrects it when the screen or the border is not as expected. */
  async function centerOnScreen() {
    const geometry = { workArea: await workArea, border }
    onMeasured(geometry)
    await setBounds(placeWindow(options, geometry, position))
  }

  async function enforceMinSize() {
    await measure()
    if (state !== 'normal' || (size.width >= minSize.width && size.height >= minSize.height)) return
    await resize(Math.max(size.width, minSize.width), Math.max(size.height, minSize.height))
  }

  async function resize(width: number, height: number) {
    if (state !== 'normal') await setBounds({ windowState: 'normal' })
    await setBounds({ width: width + border.width, height: height + border.height })
    size = { width, height }
  }

  /** No extension may zoom an isolated web app, so this uses the browser's own keys and steps. */
  async function pressZoomKey(key: keyof typeof ZOOM_KEY_CODES) {
    const code = ZOOM_KEY_CODES[key]
    // Without a native code, a key that the page ignores doesn't reach the browser.
    const event = { key, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code, modifiers: CTRL }
    for (const type of ['rawKeyDown', 'keyUp'] as const)
      await page.send('Input.dispatchKeyEvent', { type, ...event })
  }

  // Steps run in sequence, because a size can only be set after the previous state change has finished.
  const runInOrder = createTaskQueue()
  const enqueue = (step: () => Promise<unknown>) => void runInOrder(step).catch(report)

  /**
   * Lets the page lay itself out for its final size while the window is still a dot. One pixel more keeps the browser
   * from going back to the size of the dot when the emulation ends.
   */
  const emulateSize = () =>
    page.send('Emulation.setDeviceMetricsOverride', {
      width: options.width,
      height: options.height + 1,
      deviceScaleFactor: 0,
      mobile: false,
    })

  /** A window that grows before the browser has shown a frame of its page is white for a moment. */
  const untilPresented = () =>
    page.send('Runtime.evaluate', { expression: NEXT_FRAMES, awaitPromise: true }).catch(() => {
      // The page navigates or is being closed.
    })

  // Read before the page's size is emulated, which changes its screen too.
  const workArea = readWorkArea(page)
  let isPlaced = false
  function place() {
    if (isPlaced) return
    isPlaced = true
    enqueue(opensSmall ? untilPresented : measure)
    enqueue(centerOnScreen)
    if (!opensSmall) return
    enqueue(() => page.send('Emulation.clearDeviceMetricsOverride'))
    enqueue(measure)
  }
  if (opensSmall) enqueue(emulateSize)
  else place()
  return {
    get size() {
      return size
    },
    get isMaximized() {
      return state === 'maximized'
    },
    get zoomLevel() {
      return zoomLevel
    },
    set zoomLevel(level) {
      const key = level === 0 ? '0' : level > zoomLevel ? '=' : '-'
      zoomLevel = level
      pendingZooms++
      const done = webApp === UNFRAMED_APP ? pressZoomKey(key) : setZoom(windowId, ZOOM_STEP ** level)
      done.catch(report).finally(() => pendingZooms--)
    },
    setState(windowState) {
      place()
      enqueue(() => setBounds({ windowState }))
    },
    show() {
      place()
      enqueue(async () => {
        const { bounds } = await devtools.send('Browser.getWindowBounds', { windowId })
        if (bounds.windowState === 'minimized') await setBounds({ windowState: 'normal' })
      })
    },
    resize(width, height) {
      place()
      enqueue(() => resize(width, height))
    },
    refresh() {
      if (!isPlaced) return
      enqueue(returnFromTab)
      enqueue(measure)
      minimumSizeCheck.schedule()
    },
    onMaximizedChanged: maximizedChanged.on,
  }
}
