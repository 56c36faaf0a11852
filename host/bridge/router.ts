import { messageOf } from '@tarn-forge/common/ipc-result'
import type { ShellWindow } from '../shell/desktop-shell'
import type { PushPayload, RequestCall, Requests, Sends } from './channels'
import type { HostMessage, PageMessage } from './messages'
import { answerWithoutService } from './without-service'

type Awaitable<T> = T | Promise<T>
type Answer<C> = Awaitable<Awaited<ReturnType<RequestCall<C>>>>
// Conditional, so that the compiler settles the channel before it looks at the handler: `ok: true` stays `true`.
type Handler<C> = C extends string ? (from: ShellWindow, ...args: unknown[]) => Answer<C> : never

/**
 * Joins pages and services. Arguments arrive as the page sent them, so every handler checks its own;
 * the first one is the window that asked.
 */
export interface Router {
  /** Answers a request channel. One handler a channel. */
  handle<C extends keyof Requests | (string & {})>(channel: C, handler: Handler<C>): void
  /** Listens to a one-way channel. */
  on(channel: keyof Sends, listener: (from: ShellWindow, ...args: unknown[]) => void): void
  push<C extends string>(to: ShellWindow, channel: C, ...payload: PushPayload<C>): void
  /** Sends to every open window. */
  broadcast<C extends string>(channel: C, ...payload: PushPayload<C>): void
  /** Serves the page in this window until it closes. */
  connect(window: ShellWindow): void
}

export function createRouter(openWindows: () => ShellWindow[], report: (error: unknown) => void): Router {
  const handlers = new Map<string, (from: ShellWindow, ...args: unknown[]) => unknown>()
  const listeners = new Map<string, ((from: ShellWindow, ...args: unknown[]) => void)[]>()

  function post(window: ShellWindow, message: HostMessage) {
    if (window.isOpen) window.post(JSON.stringify(message))
  }

  async function answer(window: ShellWindow, { id, channel, args }: PageMessage & { kind: 'request' }) {
    try {
      const handler = handlers.get(channel)
      const value = handler ? await handler(window, ...args) : answerWithoutService(channel)
      post(window, { kind: 'answer', id, value })
    } catch (error) {
      post(window, { kind: 'failure', id, message: messageOf(error) })
    }
  }

  function receive(window: ShellWindow, message: PageMessage) {
    if (message.kind === 'request') return void answer(window, message)
    for (const listener of listeners.get(message.channel) ?? []) {
      try {
        listener(window, ...message.args)
      } catch (error) {
        report(error)
      }
    }
  }

  return {
    handle(channel, handler) {
      if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`)
      handlers.set(channel, handler)
    },
    on(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    },
    push: (to, channel, ...payload) => post(to, { kind: 'push', channel, args: payload }),
    broadcast(channel, ...payload) {
      const message = JSON.stringify({ kind: 'push', channel, args: payload } satisfies HostMessage)
      for (const window of openWindows()) window.post(message)
    },
    connect(window) {
      const stop = window.onMessage((text) => receive(window, JSON.parse(text) as PageMessage))
      window.onClosed(stop)
    },
  }
}
