import { promisify } from 'node:util'
import { constants, deflateRaw } from 'node:zlib'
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

/** The host's connection to a page. It has one channel for the page's own code and one for the shell's overlay. */
export interface PageConnection {
  /** Messages arrive in the order sent; those of one tick are batched. */
  post(message: string): void
  onMessage(listener: (message: string) => void): () => void
  onUnloaded(listener: () => void): () => void

  /** Dropped while no document is loaded. Resend persistent state from `onOverlayReady`. */
  sendToOverlay(message: ShellMessage): void
  onOverlayReady(listener: () => void): () => void
  onOverlayMessage(listener: (message: OverlayMessage) => void): () => void
}

interface Scripts {
  overlay: string
  /** Runs before the page's own code and sets up its end of the connection. Without it the page has none. */
  preload?: string
}

/** Sets up the connection for all future documents. Accepts page messages only from the top frame of `ownOrigin`. */
export async function connectPage(
  page: DevtoolsSession,
  frameId: string,
  ownOrigin: string,
  { overlay, preload }: Scripts,
): Promise<PageConnection> {
  const messages = createEmitter<[string]>()
  const overlayMessages = createEmitter<[OverlayMessage]>()
  const unloaded = createEmitter<[]>()
  const overlayReady = createEmitter<[]>()

  // The execution contexts of the current document: the page's own and the overlay's.
  let pageWorld: number | undefined
  let overlayWorld: number | undefined
  let receivedSlices = ''
  page.on('Runtime.executionContextsCleared', () => {
    pageWorld = undefined
    receivedSlices = ''
    overlayWorld = undefined
    unloaded.emit()
  })
  page.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId !== frameId) return // a frame inside the page
    if (context.auxData.isDefault) pageWorld = context.origin === ownOrigin ? context.id : undefined
    if (context.name !== OVERLAY_WORLD) return
    overlayWorld = context.id
    overlayReady.emit()
  })
  page.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === PAGE_SEND && executionContextId === pageWorld) receiveSlice(payload)
    if (name === OVERLAY_SEND && executionContextId === overlayWorld) {
      overlayMessages.emit(JSON.parse(payload) as OverlayMessage)
    }
  })

  function receiveSlice(payload: string) {
    receivedSlices += payload.slice(1)
    if (payload.startsWith(MORE_FOLLOWS)) return
    const message = receivedSlices
    receivedSlices = ''
    messages.emit(message)
  }

  const queued: string[] = []
  let isDelivering = false
  let undeliveredMessages = 0
  async function deliver() {
    if (isDelivering) return
    isDelivering = true
    while (queued.length > 0) {
      const firstLarge = queued
        .slice(0, MAX_BATCH_SIZE)
        .findIndex(({ length }) => length > COMPRESSION_THRESHOLD)
      if (firstLarge === 0) await deliverLarge(queued.shift()!)
      else await deliverBatch(queued.splice(0, firstLarge < 0 ? MAX_BATCH_SIZE : firstLarge))
    }
    isDelivering = false
  }

  /** Resolves when the page has decompressed the message, which keeps later messages in order. */
  async function deliverLarge(message: string) {
    // If the page is reloaded meanwhile, the new document doesn't get the message.
    const world = pageWorld
    const compressed = await compress(message, { level: constants.Z_BEST_SPEED })
    for (let start = 0; start < compressed.length; start += SLICE_BYTES)
      void call(world, STORE_SLICE, [compressed.toString('base64', start, start + SLICE_BYTES)])
    await call(world, DECOMPRESS_AND_DELIVER, [], { awaitPromise: true })
  }

  /** Waits for the page only during a flood: it doesn't paint while messages are waiting for it. */
  async function deliverBatch(batch: string[]) {
    undeliveredMessages += batch.length
    const delivered = call(pageWorld, DELIVER_TO_PAGE, batch).then(() => {
      undeliveredMessages -= batch.length
    })
    if (undeliveredMessages >= MAX_BATCH_SIZE) await delivered
  }

  async function call(
    world: number | undefined,
    functionDeclaration: string,
    texts: string[],
    options: { userGesture?: boolean; awaitPromise?: boolean } = {},
  ) {
    if (world === undefined) return // no document is loaded
    await page
      .send('Runtime.callFunctionOn', {
        functionDeclaration,
        executionContextId: world,
        arguments: texts.map((value) => ({ value })),
        ...options,
      })
      .catch(() => {
        // The document was unloaded, so the message is dropped.
      })
  }

  await Promise.all([
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: OVERLAY_SEND, executionContextName: OVERLAY_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: overlay, worldName: OVERLAY_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: ALLOW_TEXT_AS_CODE }),
    preload && page.send('Runtime.addBinding', { name: PAGE_SEND }),
    preload &&
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `if (window === window.top) {\n${SEND_IN_SLICES}\n${preload}\n}`,
      }),
  ])
  return {
    post(message) {
      if (queued.push(message) === 1) queueMicrotask(() => void deliver())
    },
    onMessage: messages.on,
    onUnloaded: unloaded.on,
    sendToOverlay(message) {
      // The browser ignores `beforeunload` in a page without user activation, so send the guard as a user gesture.
      const userGesture = message.kind === 'guard'
      void call(overlayWorld, DELIVER_TO_OVERLAY, [JSON.stringify(message)], { userGesture })
    },
    onOverlayReady: overlayReady.on,
    onOverlayMessage: overlayMessages.on,
  }
}

/** Isolated web apps require "trusted types" for script addresses and markup, which the editor passes as text. */
const ALLOW_TEXT_AS_CODE = `window.trustedTypes?.createPolicy('default', {
  createHTML: (text) => text,
  createScript: (text) => text,
  createScriptURL: (text) => text,
})`

/** A page receives this many short messages in a fraction of a frame. */
const MAX_BATCH_SIZE = 100

/** Longer messages are compressed: receiving 1 MB blocks a page for 50 ms, while decompressing it takes 5 ms. */
const COMPRESSION_THRESHOLD = 100_000

const compress = promisify(deflateRaw)

/** The browser takes several times longer over one huge protocol message than over the same data in slices. */
const SLICE_BYTES = 128 * 1024

/** A page is blocked three times longer by sending 1 MB in one piece. */
const SENT_SLICE_LENGTH = 32 * 1024

/** The first character of a slice says whether it ends its message. */
const MORE_FOLLOWS = '+'
const LAST_SLICE = '.'

// A slice that ended between the two halves of a surrogate pair would lose the character.
const SEND_IN_SLICES = `{
  const send = window.${PAGE_SEND}
  window.${PAGE_SEND} = (text) => {
    let start = 0
    while (text.length - start > ${SENT_SLICE_LENGTH}) {
      let end = start + ${SENT_SLICE_LENGTH}
      if (text.codePointAt(end - 1) > 0xffff) end++
      send('${MORE_FOLLOWS}' + text.slice(start, end))
      start = end
    }
    send('${LAST_SLICE}' + text.slice(start))
  }
}`

const DELIVER_TO_OVERLAY = `(text) => ${OVERLAY_RECEIVE}(text)`

const DELIVER_TO_PAGE = `(...texts) => {
  for (const text of texts) {
    try { window.${PAGE_RECEIVE}?.(text) } catch (error) { reportError(error) }
  }
}`

const SLICES = `window[Symbol.for('tarn-forge.slices')]`

// An indexed loop is many times faster than Uint8Array.from, which calls back for every byte.
const STORE_SLICE = `(base64) => {
  const binary = atob(base64)
  const bytes = new Uint8Array(binary.length)
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
  void (${SLICES} ??= []).push(bytes)
}`

const DECOMPRESS_AND_DELIVER = `async () => {
  const compressed = new Blob(${SLICES}.splice(0))
  const decompressed = compressed.stream().pipeThrough(new DecompressionStream('deflate-raw'))
  const deliver = ${DELIVER_TO_PAGE}
  deliver(await new Response(decompressed).text())
}`
