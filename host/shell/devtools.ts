import type { Readable, Writable } from 'node:stream'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** The browser as a whole, or one page of it. */
export interface DevtoolsSession {
  /** Commands run in the order sent, so dependent commands need no `await` between them. */
  send<C extends keyof Commands>(
    command: C,
    ...params: Commands[C]['paramsType']
  ): Promise<Commands[C]['returnType']>
  on<E extends keyof Events>(event: E, listener: (payload: Events[E][0]) => void): () => void
}

export interface Devtools extends DevtoolsSession {
  attach(targetId: string): Promise<DevtoolsSession>
  /** Call before closing the browser: drops all listeners, and pending or later commands never settle. */
  mute(): void
}

/** The browser runs, but a policy of the organisation doesn't let this application draw windows with it. */
export class DebuggingForbiddenError extends Error {
  constructor(policy: string, browser = 'the browser') {
    super(`The policy ${policy} of your organisation keeps ${browser} from drawing the windows.`)
  }
}

type Message =
  | { id: number; result: unknown; error?: undefined }
  | { id: number; error: { message: string; data?: string } }
  | { id?: undefined; method: string; params: unknown; sessionId?: string }

interface PendingCommand {
  command: string
  sessionId: string | undefined
  resolve(value: never): void
  reject(error: Error): void
}

/**
 * A DevTools protocol client for the browser's pipe, which carries null-terminated JSON messages. It is hand-written
 * because loading a library for it takes as long as starting the browser.
 */
export function connectDevtools(toBrowser: Writable, fromBrowser: Readable): Devtools {
  const pending = new Map<number, PendingCommand>()
  const listeners = new Map<string, Set<(payload: never) => void>>()
  let lastId = 0
  let isDisconnected = false
  let isMuted = false

  function session(sessionId?: string): DevtoolsSession {
    return {
      send(command, ...params) {
        if (isMuted) return new Promise(() => {})
        if (isDisconnected) return Promise.reject(new Error('the browser has ended'))
        const id = ++lastId
        toBrowser.write(`${JSON.stringify({ id, method: command, params: params[0], sessionId })}\0`)
        return new Promise((resolve, reject) => pending.set(id, { command, sessionId, resolve, reject }))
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
    const request = pending.get(message.id)
    pending.delete(message.id)
    if (!message.error) request?.resolve(message.result as never)
    else
      request?.reject(
        new Error(`${request.command}: ${message.error.message} ${message.error.data ?? ''}`.trim()),
      )
  }

  /** Rejects the pending commands of one session, or of all sessions. */
  function rejectPending(reason: string, sessionId?: string) {
    for (const [id, request] of pending) {
      if (sessionId && request.sessionId !== sessionId) continue
      pending.delete(id)
      request.reject(new Error(reason))
    }
  }

  function disconnect() {
    isDisconnected = true
    rejectPending('the browser has ended')
  }

  readMessages(fromBrowser, (text) => receive(JSON.parse(text) as Message))
  fromBrowser.on('close', disconnect)
  // A write fails when the browser has just exited.
  for (const stream of [fromBrowser, toBrowser]) stream.on('error', disconnect)

  const browser = session()
  browser.on('Target.detachedFromTarget', ({ sessionId }) => rejectPending('the page was closed', sessionId))
  return {
    ...browser,
    async attach(targetId) {
      const attaching = browser.send('Target.attachToTarget', { targetId, flatten: true })
      const { sessionId } = await attaching.catch((error: Error) => {
        throw error.message.endsWith('Not allowed')
          ? new DebuggingForbiddenError('DeveloperToolsAvailability')
          : error
      })
      return session(sessionId)
    },
    mute() {
      isMuted = true
      pending.clear()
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
