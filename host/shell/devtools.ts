import type { Readable, Writable } from 'node:stream'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** The browser as a whole, or one page of it. */
export interface DevtoolsSession {
  /** Commands are carried out in the order sent, so those that depend on each other need no wait in between. */
  send<C extends keyof Commands>(
    command: C,
    ...params: Commands[C]['paramsType']
  ): Promise<Commands[C]['returnType']>
  on<E extends keyof Events>(event: E, listener: (payload: Events[E][0]) => void): () => void
}

export interface Devtools extends DevtoolsSession {
  attach(targetId: string): Promise<DevtoolsSession>
  /** The browser is about to end on purpose: whatever is under way or comes late fails no more. */
  fallSilent(): void
}

type Message =
  | { id: number; result: unknown; error?: undefined }
  | { id: number; error: { message: string; data?: string } }
  | { id?: undefined; method: string; params: unknown; sessionId?: string }

interface Waiting {
  command: string
  sessionId: string | undefined
  resolve(value: never): void
  reject(error: Error): void
}

/**
 * Speaks the DevTools protocol over the browser's pipe: JSON texts, each closed by a zero byte.
 * Written by hand because loading a library for it takes as long as starting the browser.
 */
export function connectDevtools(toBrowser: Writable, fromBrowser: Readable): Devtools {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<(payload: never) => void>>()
  let lastId = 0
  let hasEnded = false
  let isSilent = false

  function session(sessionId?: string): DevtoolsSession {
    return {
      send(command, ...params) {
        if (isSilent) return new Promise(() => {})
        if (hasEnded) return Promise.reject(new Error('the browser has ended'))
        const id = ++lastId
        toBrowser.write(`${JSON.stringify({ id, method: command, params: params[0], sessionId })}\0`)
        return new Promise((resolve, reject) => waiting.set(id, { command, sessionId, resolve, reject }))
      },
      on(event, listener) {
        const key = listenerKey(event, sessionId)
        const registered = listeners.get(key) ?? new Set()
        listeners.set(key, registered.add(listener))
        return () => registered.delete(listener)
      },
    }
  }

  function receive(message: Message) {
    if (message.id === undefined) {
      for (const listener of listeners.get(listenerKey(message.method, message.sessionId)) ?? []) {
        try {
          listener(message.params as never)
        } catch (error) {
          reportUnexpected(error)
        }
      }
      return
    }
    const asked = waiting.get(message.id)
    waiting.delete(message.id)
    if (!message.error) asked?.resolve(message.result as never)
    else
      asked?.reject(
        new Error(`${asked.command}: ${message.error.message} ${message.error.data ?? ''}`.trim()),
      )
  }

  /** Nobody answers any more: fails what still waits, in one session or in all. */
  function giveUp(reason: string, sessionId?: string) {
    for (const [id, asked] of waiting) {
      if (sessionId && asked.sessionId !== sessionId) continue
      waiting.delete(id)
      asked.reject(new Error(reason))
    }
  }

  function end() {
    hasEnded = true
    giveUp('the browser has ended')
  }

  readMessages(fromBrowser, (text) => receive(JSON.parse(text) as Message))
  fromBrowser.on('close', end)
  // Writing to a browser that has just gone; `close` tells everybody.
  for (const stream of [fromBrowser, toBrowser]) stream.on('error', end)

  const browser = session()
  browser.on('Target.detachedFromTarget', ({ sessionId }) => giveUp('the page has gone', sessionId))
  return {
    ...browser,
    async attach(targetId) {
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
      return session(sessionId)
    },
    fallSilent() {
      isSilent = true
      waiting.clear()
      listeners.clear()
    },
  }
}

const listenerKey = (event: string, sessionId = '') => `${sessionId} ${event}`

function readMessages(stream: Readable, receive: (text: string) => void) {
  let parts: Buffer[] = []
  stream.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const text = parts.length === 0 ? last.toString() : Buffer.concat([...parts, last]).toString()
      parts = []
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  })
}
