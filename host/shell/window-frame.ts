import { createDebounce } from '@tarn-forge/common/debounce'
import { createEmitter } from '@tarn-forge/common/emitter'
import type { Protocol } from 'devtools-protocol'
import type { WindowOptions } from './desktop-shell'
import type { Devtools, DevtoolsSession } from './devtools'

interface Size {
  width: number
  height: number
}

/** Place, size, state and zoom of a window. Sizes are those of the page's area, without the browser's own border. */
interface WindowFrame {
  readonly size: Size
  readonly isMaximized: boolean
  /** Each whole level scales by 1.2. */
  zoomLevel: number
  setState(state: Protocol.Browser.WindowState): void
  /** Brings the window back when it is minimised. */
  show(): void
  resize(width: number, height: number): void
  /** Looks at the window again: the user may have changed it. */
  refresh(): void
  onMaximizedChanged(listener: (maximized: boolean) => void): () => void
}

const ZOOM_STEP = 1.2
/** A window that the user makes too small springs back once the mouse rests. */
const TOO_SMALL_MS = 200
/** Later windows of one size lie a little to the right and below. */
const CASCADE = 28
const NO_BORDER: Size = { width: 0, height: 0 }
const WIDEST_BORDER = 64

interface Dependencies {
  devtools: Devtools
  page: DevtoolsSession
  /** How many windows of this size are open already. */
  position: number
  setZoom(windowId: number, factor: number): Promise<void>
  report(error: unknown): void
}

export function createWindowFrame(
  windowId: number,
  options: WindowOptions,
  { devtools, page, position, setZoom, report }: Dependencies,
): WindowFrame {
  const maximizedChanged = createEmitter<[boolean]>()
  const smallest =
    options.resizable === false ? options : { width: options.minWidth ?? 0, height: options.minHeight ?? 0 }

  let state: Protocol.Browser.WindowState = 'normal'
  let size: Size = { width: options.width, height: options.height }
  /** What the browser adds around the page. */
  let border = NO_BORDER
  let zoomLevel = 0
  /** Zoom steps on their way; until the last one has arrived, the page's own zoom is out of date. */
  let zooming = 0
  const minimumSizeCheck = createDebounce(() => next(growBack), TOO_SMALL_MS)

  const setBounds = (bounds: Protocol.Browser.Bounds) =>
    devtools.send('Browser.setWindowBounds', { windowId, bounds })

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
    if (!zooming) zoomLevel = Math.round((Math.log(zoom) / Math.log(ZOOM_STEP)) * 10) / 10
    const around = {
      width: bounds.width! - Math.round(cssLayoutViewport.clientWidth * zoom),
      height: bounds.height! - Math.round(cssLayoutViewport.clientHeight * zoom),
    }
    // More than that is no border: the page has not followed its window yet.
    if (border === NO_BORDER && Math.max(around.width, around.height) < WIDEST_BORDER) border = around
    size = { width: bounds.width! - border.width, height: bounds.height! - border.height }
  }

  async function place() {
    const ask = () =>
      page.send('Runtime.evaluate', {
        expression: '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
        returnByValue: true,
      })
    // The first answer may get lost with a document that makes place for the next one.
    const { result } = await ask().catch(ask)
    const [left, top, width, height] = result.value as [number, number, number, number]
    const outer = {
      width: Math.min(options.width + border.width, width),
      height: Math.min(options.height + border.height, height),
    }
    await setBounds({
      ...outer,
      left: left + Math.round((width - outer.width) / 2) + position * CASCADE,
      top: top + Math.round((height - outer.height) / 2) + position * CASCADE,
    })
  }

  async function growBack() {
    await measure()
    if (state !== 'normal' || (size.width >= smallest.width && size.height >= smallest.height)) return
    await resize(Math.max(size.width, smallest.width), Math.max(size.height, smallest.height))
  }

  async function resize(width: number, height: number) {
    if (state !== 'normal') await setBounds({ windowState: 'normal' })
    await setBounds({ width: width + border.width, height: height + border.height })
    size = { width, height }
  }

  // One step after the other: a size can only be set once the window is back from its last state.
  let lastStep = Promise.resolve()
  const next = (step: () => Promise<unknown>) => {
    lastStep = lastStep.then(async () => void (await step())).catch(report)
  }

  next(measure)
  next(place)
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
      zoomLevel = level
      zooming++
      setZoom(windowId, ZOOM_STEP ** level)
        .catch(report)
        .finally(() => zooming--)
    },
    setState: (windowState) => next(() => setBounds({ windowState })),
    show() {
      next(async () => {
        const { bounds } = await devtools.send('Browser.getWindowBounds', { windowId })
        if (bounds.windowState === 'minimized') await setBounds({ windowState: 'normal' })
      })
    },
    resize: (width, height) => next(() => resize(width, height)),
    refresh() {
      next(measure)
      minimumSizeCheck.schedule()
    },
    onMaximizedChanged: maximizedChanged.on,
  }
}
