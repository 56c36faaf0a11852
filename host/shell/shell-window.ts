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
import { isEmptyPage } from './page-server'
import { createWindowFrame } from './window-frame'

/** A window as the rest of the shell handles it. */
export interface BrowserWindow extends ShellWindow {
  readonly targetId: string
  readonly hasMenu: boolean
  /** Asks the leave guard; true when the window may go. */
  mayLeave(): Promise<boolean>
  /** Runs a script with the keyboard's focus, which the clipboard asks for. */
  runFocused(script: string): Promise<unknown>
  /** Dropped while no document is there: whoever has something lasting to say says it again in `onOverlayReady`. */
  tellOverlay(message: ShellMessage): void
  onOverlayReady(listener: () => void): () => void
  onOverlayMessage(listener: (message: OverlayMessage) => void): () => void
  onFocused(listener: () => void): () => void
  /** The browser has closed it. */
  gone(): void
}

interface Dependencies {
  devtools: Devtools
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
  { devtools, pageAddress, overlayScript, position, setZoom }: Dependencies,
): Promise<BrowserWindow> {
  const page = await devtools.attach(targetId)

  const messages = createEmitter<[string]>()
  const readyToShow = createEmitter<[]>()
  const loaded = createEmitter<[]>()
  const titleChanged = createEmitter<[string]>()
  const closed = createEmitter<[]>()
  const focused = createEmitter<[]>()
  const overlayReady = createEmitter<[]>()
  const overlayMessages = createEmitter<[OverlayMessage]>()

  let isOpen = true
  let title = options.title
  let address = url
  let guard: (() => Promise<boolean>) | undefined
  /** The window of the developer tools, if it was ever opened. */
  let toolsId = ''
  /** Where the page is about to go; undefined when it is the window that closes. */
  let navigation: string | undefined

  const reportWhileOpen = (error: unknown) => {
    if (isOpen) reportUnexpected(error)
  }

  // The script worlds of the document that is shown now: the page's own, and the overlay's.
  const ownOrigin = new URL(pageAddress).origin
  let pageWorld: number | undefined
  let overlayWorld: number | undefined
  page.on('Runtime.executionContextsCleared', () => {
    pageWorld = undefined
    overlayWorld = undefined
  })
  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== targetId) return // a frame inside the page
    if (context.auxData.isDefault) pageWorld = context.origin === ownOrigin ? context.id : undefined
    if (context.name !== OVERLAY_WORLD) return
    overlayWorld = context.id
    if (guard) tellOverlay({ kind: 'guard', on: true })
    overlayReady.emit()
  })
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === PAGE_SEND && executionContextId === pageWorld) messages.emit(payload)
    if (name === OVERLAY_SEND && executionContextId === overlayWorld) {
      overlayMessages.emit(JSON.parse(payload) as OverlayMessage)
    }
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    console.error(`[page] ${exceptionDetails.exception?.description ?? exceptionDetails.text}`)
  })

  const documentLoaded = createEmitter<[loaderId: string]>()
  /** The document on show; the empty page that every window begins with counts as none. */
  let shownDocument = ''
  let lastLoaded = ''
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId) return
    navigation = undefined
    address = frame.url
    shownDocument = isEmptyPage(frame.url) ? '' : frame.loaderId
  })
  page.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    if (frameId !== targetId || loaderId !== shownDocument) return
    if (name === 'firstPaint') readyToShow.emit()
    if (name !== 'load') return
    lastLoaded = loaderId
    documentLoaded.emit(loaderId)
    loaded.emit()
  })

  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Runtime.enable'),
    page.send('Emulation.setDefaultBackgroundColorOverride', { color: toColour(options.background) }),
    page.send('Runtime.addBinding', { name: OVERLAY_SEND, executionContextName: OVERLAY_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: overlayScript, worldName: OVERLAY_WORLD }),
    ...(options.preload ? addPreload(page, options.preload) : []),
  ])
  const frame = await createWindowFrame(devtools, page, targetId, options, position, reportWhileOpen)

  overlayMessages.on((message) => {
    if (message.kind === 'focused') focused.emit()
    if (message.kind === 'resized') frame.refresh()
    if (message.kind === 'titled') {
      title = message.title
      titleChanged.emit(title)
    }
  })

  /** Completes when the document of this loader, or else the next one, has loaded. */
  function untilLoaded(wanted?: string) {
    if (wanted === lastLoaded) return Promise.resolve()
    return new Promise<void>((resolve, reject) => {
      const stopListening = documentLoaded.on((loaderId) => {
        if (wanted && wanted !== loaderId) return
        stop()
        resolve()
      })
      const stopWaiting = closed.on(() =>
        reject(new Error('the window was closed while its page was loading')),
      )
      const stop = () => {
        stopListening()
        stopWaiting()
      }
    })
  }

  let queued: string[] = []
  function deliver() {
    const texts = queued
    queued = []
    if (pageWorld === undefined) return // no page of ours to hear them
    page
      .send('Runtime.callFunctionOn', {
        functionDeclaration: HAND_TO_PAGE,
        executionContextId: pageWorld,
        arguments: texts.map((value) => ({ value })),
      })
      .catch(() => {
        // The page went away with its messages.
      })
  }

  function tellOverlay(message: ShellMessage) {
    if (overlayWorld === undefined) return
    page
      .send('Runtime.callFunctionOn', {
        functionDeclaration: `(text) => ${OVERLAY_RECEIVE}(text)`,
        executionContextId: overlayWorld,
        arguments: [{ value: JSON.stringify(message) }],
        // The browser raises no leave question in a page that nobody has touched.
        userGesture: message.kind === 'guard',
      })
      .catch(() => {
        // The page went away; the overlay of the next one is told again.
      })
  }

  async function run(script: string) {
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression: script,
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(messageOfPage(exceptionDetails))
    return result.value as unknown
  }

  async function reload() {
    if (!(await mayLeave())) return
    tellOverlay({ kind: 'guard', on: false })
    const done = untilLoaded()
    await page.send('Page.reload')
    await done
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
  const mayLeave = async () => !isOpen || !guard || (await guard())

  page.on('Page.frameRequestedNavigation', ({ frameId, reason }) => {
    if (frameId === targetId) navigation = reason
  })
  page.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === targetId) navigation = navigationType
  })
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    const wanted = navigation
    navigation = undefined
    answerDialog(type, wanted).catch(reportWhileOpen)
  })
  async function answerDialog(type: string, wanted: string | undefined) {
    // The page stands still while the browser's own question is open, so that one is answered at once.
    // "No" to leaving the page: the guard is asked afterwards, and then the shell does what was wanted.
    await page.send('Page.handleJavaScriptDialog', { accept: type === 'alert' })
    if (type !== 'beforeunload') return
    if (!wanted) await close()
    else if (wanted.startsWith('reload')) await reload()
  }
  page.on('Inspector.targetCrashed', () => {
    console.error(`The page of the window "${title}" has crashed; it is loaded again.`)
    page.send('Page.reload').catch(reportWhileOpen)
  })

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
      setZoom(frame.windowId, frame.zoomFactor).catch(reportWhileOpen)
    },

    async load(to) {
      const url = new URL(to, pageAddress).href
      tellOverlay({ kind: 'guard', on: false })
      const { errorText, loaderId } = await page.send('Page.navigate', { url })
      if (errorText) throw new Error(`${url.slice(0, 200)} can't be loaded (${errorText})`)
      await untilLoaded(loaderId)
      // There is nothing behind the page for a "back" key or mouse button to lead to.
      await page.send('Page.resetNavigationHistory')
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
    setAlwaysOnTop() {
      // No browser window can be kept on top of others; nothing depends on it.
    },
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
    run,
    async runFocused(script) {
      await page.send('Emulation.setFocusEmulationEnabled', { enabled: true })
      try {
        return await run(script)
      } finally {
        page.send('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(reportWhileOpen)
      }
    },
    post(message) {
      if (queued.push(message) === 1) queueMicrotask(deliver)
    },
    tellOverlay,

    setLeaveGuard(newGuard) {
      guard = newGuard
      tellOverlay({ kind: 'guard', on: true })
    },
    mayLeave,
    gone,
    onMessage: messages.on,
    onReadyToShow: readyToShow.on,
    onLoaded: loaded.on,
    onTitleChanged: titleChanged.on,
    onMaximizedChanged: frame.onMaximizedChanged,
    onClosed: closed.on,
    onFocused: focused.on,
    onOverlayReady: overlayReady.on,
    onOverlayMessage: overlayMessages.on,
  }
}

const addPreload = (page: DevtoolsSession, script: string) => [
  page.send('Runtime.addBinding', { name: PAGE_SEND }),
  page.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `if (window === window.top) {\n${script}\n}`,
  }),
]

const HAND_TO_PAGE = `(...texts) => {
  for (const text of texts) {
    try { window.${PAGE_RECEIVE}?.(text) } catch (error) { reportError(error) }
  }
}`

function messageOfPage({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  if (exception?.subtype === 'error') {
    return exception.description!.replace(/^(Uncaught )?Error: /, '').replace(/\n\s+at [\s\S]*$/, '')
  }
  return exception && 'value' in exception ? String(exception.value) : text
}

/** "#1e1e1e" as the protocol has it. */
function toColour(text: string): Protocol.DOM.RGBA {
  const [r, g, b] = text.match(/[\da-f]{2}/gi)!.map((part) => Number.parseInt(part, 16)) as [
    number,
    number,
    number,
  ]
  return { r, g, b }
}
