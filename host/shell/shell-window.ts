import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Protocol } from 'devtools-protocol'
import { PAGE_RECEIVE, PAGE_SEND, type ShellWindow, type WindowOptions } from './desktop-shell'
import type { Devtools, DevtoolsSession } from './devtools'
import {
  OVERLAY_RECEIVE,
  OVERLAY_SEND,
  OVERLAY_WORLD,
  type OverlayMessage,
  type ShellMessage,
} from './overlay-messages'

/** A window as the rest of the shell handles it. */
export interface BrowserWindow extends ShellWindow {
  readonly targetId: string
  readonly page: DevtoolsSession
  /** Asks the leave guard; true when the window may go. */
  mayLeave(): Promise<boolean>
  tellOverlay(message: ShellMessage): void
  onOverlayMessage(listener: (message: OverlayMessage) => void): () => void
  /** The browser reports a new title or address, or that the window is gone. */
  describe(info: Protocol.Target.TargetInfo): void
  gone(): void
}

interface Dependencies {
  devtools: Devtools
  /** The base of every relative address; only pages of its origin may speak to the host. */
  pageAddress: string
  overlayScript: string
}

const ZOOM_STEP = 1.2

export async function createShellWindow(
  id: number,
  target: Protocol.Target.TargetInfo,
  options: WindowOptions,
  { devtools, pageAddress, overlayScript }: Dependencies,
): Promise<BrowserWindow> {
  const page = await devtools.attach(target.targetId)
  const { windowId, bounds } = await devtools.send('Browser.getWindowForTarget', {
    targetId: target.targetId,
  })
  const origin = new URL(pageAddress).origin

  const messages = createEmitter<[string]>()
  const overlayMessages = createEmitter<[OverlayMessage]>()
  const readyToShow = createEmitter<[]>()
  const loaded = createEmitter<[]>()
  const titleChanged = createEmitter<[string]>()
  const maximizedChanged = createEmitter<[boolean]>()
  const closed = createEmitter<[]>()

  let isOpen = true
  let title = options.title
  let address = target.url
  let zoomLevel = 0
  let state = bounds.windowState
  let size = { width: bounds.width ?? options.width, height: bounds.height ?? options.height }
  let guard: (() => Promise<boolean>) | undefined
  let isLeaving = false
  /** The script worlds of the document that is shown now. */
  let pageContext: number | undefined
  let overlayContext: number | undefined

  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== target.targetId) return
    if (context.name === OVERLAY_WORLD) overlayContext = context.id
    else if (context.auxData.isDefault) pageContext = context.origin === origin ? context.id : undefined
  })
  page.on('Runtime.executionContextsCleared', () => {
    pageContext = undefined
    overlayContext = undefined
  })
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === PAGE_SEND && executionContextId === pageContext) messages.emit(payload)
    if (name === OVERLAY_SEND && executionContextId === overlayContext) {
      overlayMessages.emit(JSON.parse(payload) as OverlayMessage)
    }
  })

  const documentLoaded = createEmitter<[loaderId: string]>()
  let lastLoaded = ''
  page.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    if (frameId !== target.targetId) return
    if (name === 'firstPaint') readyToShow.emit()
    if (name !== 'load') return
    lastLoaded = loaderId
    documentLoaded.emit(loaderId)
    loaded.emit()
  })
  /** Completes when the document of this loader, or else the next one, has loaded. */
  function untilLoaded(wanted?: string) {
    if (wanted === lastLoaded) return Promise.resolve()
    return new Promise<void>((resolve, reject) => {
      const stops = [
        documentLoaded.on((loaderId) => {
          if (wanted && wanted !== loaderId) return
          for (const stop of stops) stop()
          resolve()
        }),
        closed.on(() => reject(new Error('the window was closed while its page was loading'))),
      ]
    })
  }

  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: OVERLAY_SEND, executionContextName: OVERLAY_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: overlayScript, worldName: OVERLAY_WORLD }),
    ...(options.preload
      ? [
          page.send('Runtime.addBinding', { name: PAGE_SEND }),
          page.send('Page.addScriptToEvaluateOnNewDocument', {
            source: `if (window === window.top) {\n${options.preload}\n}`,
          }),
        ]
      : []),
  ])

  const setBounds = (bounds: Protocol.Browser.Bounds) => {
    if (isOpen) devtools.send('Browser.setWindowBounds', { windowId, bounds }).catch(reportWhileOpen)
  }
  const reportWhileOpen = (error: unknown) => {
    if (isOpen) reportUnexpected(error)
  }

  overlayMessages.on((message) => {
    if (message.kind === 'resized') refreshBounds().catch(reportWhileOpen)
  })
  async function refreshBounds() {
    const { bounds } = await devtools.send('Browser.getWindowBounds', { windowId })
    const wasMaximized = state === 'maximized'
    state = bounds.windowState
    size = { width: bounds.width ?? size.width, height: bounds.height ?? size.height }
    if (wasMaximized !== (state === 'maximized')) maximizedChanged.emit(!wasMaximized)
  }

  let queued: string[] = []
  function flush() {
    const texts = queued
    queued = []
    if (pageContext === undefined) return // no page of ours to hear them
    page
      .send('Runtime.callFunctionOn', {
        functionDeclaration: DELIVER,
        executionContextId: pageContext,
        arguments: texts.map((value) => ({ value })),
      })
      .catch(() => {
        // The page went away with its messages.
      })
  }

  const window: BrowserWindow = {
    id,
    targetId: target.targetId,
    page,
    get isOpen() {
      return isOpen
    },
    get isMaximized() {
      return state === 'maximized'
    },
    get size() {
      return size
    },
    get title() {
      return title
    },
    get address() {
      return address
    },
    get zoomLevel() {
      return zoomLevel
    },
    set zoomLevel(level) {
      zoomLevel = level
      void ZOOM_STEP
    },

    async load(to) {
      const url = new URL(to, pageAddress).href
      const { errorText, loaderId } = await page.send('Page.navigate', { url })
      if (errorText) throw new Error(`${url.slice(0, 200)} can't be loaded (${errorText})`)
      await untilLoaded(loaderId)
    },
    async reload() {
      if (!(await window.mayLeave())) return
      const done = untilLoaded()
      await page.send('Page.reload')
      await done
    },
    show: () => setBounds({ windowState: 'normal' }),
    focus: () => void page.send('Page.bringToFront').catch(reportWhileOpen),
    minimize: () => setBounds({ windowState: 'minimized' }),
    maximize: () => setBounds({ windowState: 'maximized' }),
    restore: () => setBounds({ windowState: 'normal' }),
    resize: (width, height) => setBounds({ width, height }),
    setAlwaysOnTop() {
      // No browser window can be kept on top; callers need not know.
    },
    async toggleDeveloperTools() {
      await devtools.send('Target.openDevTools', { targetId: target.targetId })
    },
    async close() {
      if (await window.mayLeave()) window.destroy()
    },
    destroy() {
      if (!isOpen) return
      isLeaving = true
      devtools.send('Target.closeTarget', { targetId: target.targetId }).catch(reportWhileOpen)
    },
    async run(script) {
      const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
        expression: script,
        userGesture: true,
        awaitPromise: true,
        returnByValue: true,
      })
      if (exceptionDetails) throw new Error(messageOfPage(exceptionDetails))
      return result.value
    },
    post(message) {
      if (queued.push(message) === 1) queueMicrotask(flush)
    },
    setLeaveGuard(newGuard) {
      guard = newGuard
    },
    async mayLeave() {
      return isLeaving || !guard || (await guard())
    },
    tellOverlay(message) {
      page
        .send('Runtime.callFunctionOn', {
          functionDeclaration: `(text) => ${OVERLAY_RECEIVE}(text)`,
          executionContextId: overlayContext,
          arguments: [{ value: JSON.stringify(message) }],
        })
        .catch(() => {})
    },
    describe(info) {
      address = info.url
      if (info.title === title) return
      title = info.title
      titleChanged.emit(title)
    },
    gone() {
      isOpen = false
      closed.emit()
    },
    onMessage: messages.on,
    onOverlayMessage: overlayMessages.on,
    onReadyToShow: readyToShow.on,
    onLoaded: loaded.on,
    onTitleChanged: titleChanged.on,
    onMaximizedChanged: maximizedChanged.on,
    onClosed: closed.on,
  }
  return window
}

const DELIVER = `(...texts) => {
  for (const text of texts) {
    try { window.${PAGE_RECEIVE}?.(text) } catch (error) { reportError(error) }
  }
}`

function messageOfPage({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  const described =
    exception?.description ?? (exception && 'value' in exception ? String(exception.value) : text)
  return described.split('\n')[0]!.replace(/^(Uncaught )?Error: /, '')
}
