import { createEmitter, type Emitter } from '@tarn-forge/common/emitter'
import { PAGE_RECEIVE, PAGE_SEND } from '../../shell/desktop-shell'
import { errorFromFailure, type HostMessage, type PageMessage } from '../messages'

export interface HostConnection {
  /** `context` is the number of the open context in which the user chose what the request changes. */
  request(channel: string, args: unknown[], context?: number): Promise<unknown>
  send(channel: string, args: unknown[]): void
  /** Returns a function that removes exactly this registration. */
  listen(channel: string, listener: (...payload: unknown[]) => void): () => void
  /** Calls the channel's listeners as a push does, once the calling code has returned. */
  deliver(channel: string, args: unknown[]): void
}

/** Removes the shell's send function from the window, so that page code can't bypass the bridge. */
export function connectToHost(page: Window): HostConnection {
  const globals = page as unknown as Record<string, unknown>
  const sendText = globals[PAGE_SEND] as (text: string) => void
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const pushes = new Map<string, Emitter<unknown[]>>()
  // Ids start at random, so that a late response to a request from before a reload matches no new request.
  let lastId = Math.floor(Math.random() * 2 ** 52)

  function post(message: PageMessage) {
    assertSerializable(message)
    sendText(JSON.stringify(message))
  }

  function receive(text: string) {
    const message = JSON.parse(text) as HostMessage
    if (message.kind === 'push') {
      pushes.get(message.channel)?.emit(...message.args)
      return
    }
    const request = pending.get(message.id)
    pending.delete(message.id)
    if (message.kind === 'response') request?.resolve(message.value)
    else request?.reject(errorFromFailure(message))
  }

  delete globals[PAGE_SEND]
  Object.defineProperty(page, PAGE_RECEIVE, { value: receive })

  return {
    request(channel, args, context) {
      return new Promise((resolve, reject) => {
        const id = ++lastId
        post({ kind: 'request', id, channel, args: withoutTrailingUndefined(args), context })
        pending.set(id, { resolve, reject })
      })
    },
    send: (channel, args) => post({ kind: 'send', channel, args: withoutTrailingUndefined(args) }),
    listen(channel, listener) {
      const emitter = pushes.get(channel) ?? createEmitter<unknown[]>()
      pushes.set(channel, emitter)
      return emitter.on(listener)
    },
    deliver: (channel, args) => queueMicrotask(() => pushes.get(channel)?.emit(...args)),
  }
}

/** JSON would turn an argument that was left out into null, and the handler's default would not apply. */
function withoutTrailingUndefined(args: unknown[]): unknown[] {
  let length = args.length
  while (length > 0 && args[length - 1] === undefined) length--
  return args.slice(0, length)
}

/**
 * Only plain data can be sent; `JSON.stringify` would drop functions and symbols silently. This is not its replacer,
 * which would make it several times slower for large texts.
 */
function assertSerializable(value: unknown, key = ''): void {
  if (typeof value === 'function' || typeof value === 'symbol') {
    throw new TypeError(`"${key}" can't be sent to the host: only plain data can`)
  }
  if (typeof value !== 'object' || value === null) return
  for (const [childKey, child] of Object.entries(value)) assertSerializable(child, childKey)
}
