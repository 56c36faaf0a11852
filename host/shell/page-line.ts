import { constants, deflateRawSync } from 'node:zlib'
import { createEmitter } from '@tarn-forge/common/emitter'
import { PAGE_RECEIVE, PAGE_SEND } from './desktop-shell'
import type { DevtoolsSession } from './devtools'
import {
  OVERLAY_RECEIVE,
  OVERLAY_SEND,
  OVERLAY_WORLD,
  type OverlayMessage,
  type ShellMessage,
} from './overlay-messages'

/** The two lines between the host and a page: one for the page's own code, one for the shell's overlay. */
export interface PageLine {
  /** Messages arrive in the order sent; those of one moment travel together. */
  post(message: string): void
  onMessage(listener: (message: string) => void): () => void

  /** Dropped while no document is there: whoever has something lasting to say says it again in `onOverlayReady`. */
  tellOverlay(message: ShellMessage): void
  onOverlayReady(listener: () => void): () => void
  onOverlayMessage(listener: (message: OverlayMessage) => void): () => void
}

interface Scripts {
  overlay: string
  /** Runs before the page's own code and finds its line there; without it the page has none. */
  preload?: string
}

/** Completes when the next document of the page will have its lines. Only the top frame of `ownOrigin` is heard. */
export async function openPageLine(
  page: DevtoolsSession,
  frameId: string,
  ownOrigin: string,
  { overlay, preload }: Scripts,
): Promise<PageLine> {
  const messages = createEmitter<[string]>()
  const overlayMessages = createEmitter<[OverlayMessage]>()
  const overlayReady = createEmitter<[]>()

  // The script worlds of the document on show: the page's own, and the overlay's.
  let pageWorld: number | undefined
  let overlayWorld: number | undefined
  page.on('Runtime.executionContextsCleared', () => {
    pageWorld = undefined
    overlayWorld = undefined
  })
  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== frameId) return // a frame inside the page
    if (context.auxData.isDefault) pageWorld = context.origin === ownOrigin ? context.id : undefined
    if (context.name !== OVERLAY_WORLD) return
    overlayWorld = context.id
    overlayReady.emit()
  })
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === PAGE_SEND && executionContextId === pageWorld) messages.emit(payload)
    if (name === OVERLAY_SEND && executionContextId === overlayWorld) {
      overlayMessages.emit(JSON.parse(payload) as OverlayMessage)
    }
  })

  const queued: string[] = []
  let isDelivering = false
  async function deliver() {
    if (isDelivering) return
    isDelivering = true
    while (queued.length > 0) {
      const long = queued.findIndex(({ length }) => length > PACKED_LENGTH)
      if (long === 0) {
        const packed = deflateRawSync(queued.shift()!, { level: constants.Z_BEST_SPEED }).toString('base64')
        // What comes after it waits until it is unpacked.
        await call(pageWorld, UNPACK_FOR_PAGE, [packed], { awaitPromise: true })
      } else void call(pageWorld, HAND_TO_PAGE, queued.splice(0, long < 0 ? queued.length : long))
    }
    isDelivering = false
  }

  async function call(
    world: number | undefined,
    functionDeclaration: string,
    texts: string[],
    options: { userGesture?: boolean; awaitPromise?: boolean } = {},
  ) {
    if (world === undefined) return // nobody is there to hear it
    await page
      .send('Runtime.callFunctionOn', {
        functionDeclaration,
        executionContextId: world,
        arguments: texts.map((value) => ({ value })),
        ...options,
      })
      .catch(() => {
        // The document went away, and the message with it.
      })
  }

  await Promise.all([
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: OVERLAY_SEND, executionContextName: OVERLAY_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: overlay, worldName: OVERLAY_WORLD }),
    preload && page.send('Runtime.addBinding', { name: PAGE_SEND }),
    preload &&
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `if (window === window.top) {\n${preload}\n}`,
      }),
  ])
  return {
    post(message) {
      if (queued.push(message) === 1) queueMicrotask(() => void deliver())
    },
    onMessage: messages.on,
    tellOverlay(message) {
      // The browser raises no leave question in a page that nobody has touched, so the guard comes as a touch.
      const userGesture = message.kind === 'guard'
      void call(overlayWorld, HAND_TO_OVERLAY, [JSON.stringify(message)], { userGesture })
    },
    onOverlayReady: overlayReady.on,
    onOverlayMessage: overlayMessages.on,
  }
}

/** A page takes in a megabyte in 50 ms, during which it does nothing else. Unpacking it takes 5 ms, beside it. */
const PACKED_LENGTH = 200_000

const HAND_TO_OVERLAY = `(text) => ${OVERLAY_RECEIVE}(text)`

const HAND_TO_PAGE = `(...texts) => {
  for (const text of texts) {
    try { window.${PAGE_RECEIVE}?.(text) } catch (error) { reportError(error) }
  }
}`

const UNPACK_FOR_PAGE = `async (packed) => {
  const bytes = Uint8Array.from(atob(packed), (letter) => letter.charCodeAt(0))
  const unpacked = new Blob([bytes]).stream().pipeThrough(new DecompressionStream('deflate-raw'))
  const handOver = ${HAND_TO_PAGE}
  handOver(await new Response(unpacked).text())
}`
