import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Protocol } from 'devtools-protocol'
import type { ShellWindow, WindowOptions } from './desktop-shell'
import type { Devtools, DevtoolsSession } from './devtools'
import { openPageLine, type PageLine } from './page-line'
import { isEmptyPage } from './page-server'
import { createWindowFrame } from './window-frame'

/** A window as the rest of the shell handles it. */
export interface BrowserWindow
  extends ShellWindow,
    Pick<PageLine, 'tellOverlay' | 'onOverlayReady' | 'onOverlayMessage'> {
  readonly targetId: string
  readonly hasMenu: boolean
  /** Asks the leave guard; true when the window may go. */
  mayLeave(): Promise<boolean>
  /** Runs a script with the keyboard's focus, which the clipboard asks for. */
  runFocused(script: string): Promise<unknown>
  /** The browser has closed it. */
  gone(): void
  onFocused(listener: () => void): () => void
}

interface Dependencies {
  devtools: Devtools
  page: DevtoolsSession
  /** The base of every relative address; only pages of its origin may speak to the host. */
  pageAddress: string
  overlayScript: string
  /** How many windows of this size are open already. */
  position: number
  setZoom(windowId: number, factor: number): Promise<void>
}

export async function createShellWindow(
  id: number,
  { targetId, url }: Protocol.Target.TargetInfo,
  options: WindowOptions,
  { devtools, page, pageAddress, overlayScript, position, setZoom }: Dependencies,
): Promise<BrowserWindow> {
  const readyToShow = createEmitter<[]>()
  const loaded = createEmitter<[]>()
  const titleChanged = createEmitter<[string]>()
  const closed = createEmitter<[]>()
  const focused = createEmitter<[]>()

  let isOpen = true
  let title = options.title
  let address = url
  let guard: (() => Promise<boolean>) | undefined
  /** The window of the developer tools, if it was ever opened. */
  let toolsId = ''

  const reportWhileOpen = (error: unknown) => {
    if (isOpen) reportUnexpected(error)
  }

  const documentLoaded = createEmitter<[loaderId: string]>()
  /** The document on show; the empty page that every window begins with counts as none. */
  let shownDocument = ''
  let lastLoaded = ''
  /** Where the page is about to go; undefined when it is the window that closes. */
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
    shownDocument = isEmptyPage(frame.url) ? '' : frame.loaderId
  })
  page.on('Page.lifecycleEvent', ({ loaderId, name }) => {
    if (loaderId !== shownDocument) return
    if (name === 'firstPaint') readyToShow.emit()
    if (name !== 'load') return
    lastLoaded = loaderId
    documentLoaded.emit(loaderId)
    loaded.emit()
  })
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    const wanted = navigation
    navigation = undefined
    answerDialog(type, wanted).catch(reportWhileOpen)
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    console.error(`[page] ${exceptionDetails.exception?.description ?? exceptionDetails.text}`)
  })
  page.on('Inspector.targetCrashed', () => {
    console.error(`The page of the window "${title}" has crashed; it is loaded again.`)
    page.send('Page.reload').catch(reportWhileOpen)
  })

  const scripts = { overlay: overlayScript, preload: options.preload }
  const [line, { windowId }] = await Promise.all([
    openPageLine(page, targetId, new URL(pageAddress).origin, scripts),
    devtools.send('Browser.getWindowForTarget', { targetId }),
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Emulation.setDefaultBackgroundColorOverride', { color: toColour(options.background) }),
  ])
  const frame = createWindowFrame(windowId, options, {
    devtools,
    page,
    position,
    setZoom,
    report: reportWhileOpen,
  })

  line.onOverlayReady(() => {
    if (guard) line.tellOverlay({ kind: 'guard', on: true })
  })
  line.onOverlayMessage((message) => {
    if (message.kind === 'focused') focused.emit()
    if (message.kind === 'resized') frame.refresh()
    if (message.kind === 'titled') {
      title = message.title
      titleChanged.emit(title)
    }
  })

  /** Completes when the document of this loader, or else the next one, has loaded. */
  async function untilLoaded(wanted?: string) {
    if (wanted === lastLoaded) return
    const isClosed = 'the window was closed while its page was loading'
    if (!isOpen) throw new Error(isClosed)
    await new Promise<void>((resolve, reject) => {
      const stopListening = documentLoaded.on((loaderId) => {
        if (wanted && wanted !== loaderId) return
        stopListening()
        stopWaiting()
        resolve()
      })
      const stopWaiting = closed.on(() => reject(new Error(isClosed)))
    })
  }

  async function run(script: string): Promise<unknown> {
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression: script,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(messageOfPage(exceptionDetails))
    return result.value
  }

  const mayLeave = async () => !isOpen || !guard || (await guard())

  async function reload() {
    if (!(await mayLeave())) return
    line.tellOverlay({ kind: 'guard', on: false })
    await Promise.all([untilLoaded(), page.send('Page.reload')])
  }
  async function close() {
    if (await mayLeave()) destroy()
  }
  function destroy() {
    if (!isOpen) return
    devtools.send('Target.closeTarget', { targetId }).catch(() => {
      // It closed in this moment, or its browser did.
    })
    gone()
  }
  function gone() {
    if (!isOpen) return
    isOpen = false
    closed.emit()
  }

  async function answerDialog(type: string, wanted: string | undefined) {
    // The page stands still while the browser's own question is open, so that one is answered at once.
    // "No" to leaving the page: the guard is asked afterwards, and then the shell does what was wanted.
    await page.send('Page.handleJavaScriptDialog', { accept: type === 'alert' })
    if (type !== 'beforeunload') return
    if (!wanted) await close()
    else if (wanted.startsWith('reload')) await reload()
  }

  return {
    id,
    targetId,
    hasMenu: options.menu !== false,
    get isOpen() {
      return isOpen
    },
    get isMaximized() {
      return frame.isMaximized
    },
    get size() {
      return frame.size
    },
    get title() {
      return title
    },
    get address() {
      return address
    },
    get zoomLevel() {
      return frame.zoomLevel
    },
    set zoomLevel(level) {
      frame.zoomLevel = level
    },

    async load(to) {
      const url = new URL(to, pageAddress).href
      line.tellOverlay({ kind: 'guard', on: false })
      const { errorText, loaderId } = await page.send('Page.navigate', { url })
      if (errorText) throw new Error(`${url.slice(0, 200)} can't be loaded (${errorText})`)
      await untilLoaded(loaderId)
      // There is nothing behind the page for a "back" key or mouse button to lead to.
      page.send('Page.resetNavigationHistory').catch(reportWhileOpen)
    },
    reload,
    show: frame.show,
    focus() {
      page.send('Page.bringToFront').catch(reportWhileOpen)
      focused.emit()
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
      }
    },
    close,
    destroy,
    gone,
    mayLeave,
    setLeaveGuard(newGuard) {
      guard = newGuard
      line.tellOverlay({ kind: 'guard', on: true })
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
    ...line,
    onReadyToShow: readyToShow.on,
    onLoaded: loaded.on,
    onTitleChanged: titleChanged.on,
    onMaximizedChanged: frame.onMaximizedChanged,
    onClosed: closed.on,
    onFocused: focused.on,
  }
}

function messageOfPage({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  if (exception?.subtype === 'error') {
    return exception.description!.replace(/^(Uncaught )?Error: /, '').replace(/\n\s+at [\s\S]*$/, '')
  }
  return exception && 'value' in exception ? String(exception.value) : text
}

/** "#1e1e1e" as the protocol has it. */
function toColour(text: string): Protocol.DOM.RGBA {
  const value = Number.parseInt(text.slice(1), 16)
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 }
}
