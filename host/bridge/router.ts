import { AsyncLocalStorage } from 'node:async_hooks'
import { CodedError } from '@tarn-forge/common/coded-error'
import { errorCode } from '@tarn-forge/common/error-code'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { OpenContextStore } from '../environment/open-context'
import type { ShellWindow } from '../shell/desktop-shell'
import type { PushChannel, PushPayload, RequestCall, RequestChannel, SendChannel } from './channels'
import type { HostMessage, PageMessage } from './messages'
import { bridgeMembers, type ContextUse } from './table'

type Awaitable<T> = T | Promise<T>
type Response<C> = Awaitable<Awaited<ReturnType<RequestCall<C>>>>
// Conditional, so that the compiler infers the channel before it checks the handler and doesn't widen `ok: true`.
type Handler<C> = C extends string ? (from: ShellWindow, ...args: unknown[]) => Response<C> : never

/**
 * Routes messages between pages and services, on the channels of `table.ts`. A handler receives the sender's
 * window, then the page's arguments unchecked (see `arguments.ts`).
 */
export interface Router {
  /** Registers the only handler of a request channel. If it throws, the page's call is rejected. */
  handle<C extends RequestChannel>(channel: C, handler: Handler<C>): void
  /** Listens to a one-way channel. */
  on(channel: SendChannel, listener: (from: ShellWindow, ...args: unknown[]) => void): void
  push<C extends PushChannel>(to: ShellWindow, channel: C, ...payload: PushPayload<C>): void
  /** Sends to every open window. */
  broadcast<C extends PushChannel>(channel: C, ...payload: PushPayload<C>): void
  /** Sends to every open window but the sender. */
  pushToOthers<C extends PushChannel>(sender: ShellWindow, channel: C, ...payload: PushPayload<C>): void
  /** Runs `work`, and whatever it starts, on behalf of a window. Handlers run on behalf of the sender. */
  runFor<T>(window: ShellWindow, work: () => T): T
  /** The window on whose behalf this runs, if any. */
  requester(): ShellWindow | undefined
  /** Routes the messages of this window's page until it closes. */
  connect(window: ShellWindow): void
}

/** The requests that change something in the open context, with what they use of it. */
const contextUses = new Map<string, ContextUse>(
  bridgeMembers.flatMap((member) =>
    member.kind === 'request' && member.uses ? [[member.channel, member.uses]] : [],
  ),
)

export function createRouter(
  openWindows: () => ShellWindow[],
  openContext: Pick<OpenContextStore, 'keep' | 'requireSame'>,
  report: (error: unknown) => void,
): Router {
  const requesters = new AsyncLocalStorage<ShellWindow>()
  const handlers = new Map<string, (from: ShellWindow, ...args: unknown[]) => unknown>()
  const listeners = new Map<string, ((from: ShellWindow, ...args: unknown[]) => void)[]>()

  function post(window: ShellWindow, message: HostMessage) {
    if (window.isOpen) window.post(JSON.stringify(message))
  }

  async function respond(window: ShellWindow, request: PageMessage & { kind: 'request' }) {
    const { id, channel, args, context } = request
    try {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`"${channel}" has no handler`)
      const uses = contextUses.get(channel)
      if (uses && context !== undefined) openContext.requireSame(context, uses)
      const value = await (uses
        ? openContext.keep(() => handler(window, ...args), uses)
        : handler(window, ...args))
      post(window, { kind: 'response', id, value })
    } catch (error) {
      const details = error instanceof CodedError ? error.details : undefined
      const code = errorCode(error) || undefined
      post(window, { kind: 'failure', id, message: messageOf(error), code, details })
    }
  }

  function receive(window: ShellWindow, message: PageMessage) {
    if (message.kind === 'request') return void respond(window, message)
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
    pushToOthers(sender, channel, ...payload) {
      for (const window of openWindows())
        if (window !== sender) post(window, { kind: 'push', channel, args: payload })
    },
    runFor: (window, work) => requesters.run(window, work),
    requester: () => requesters.getStore(),
    connect(window) {
      const stop = window.onMessage((text) =>
        requesters.run(window, () => receive(window, JSON.parse(text) as PageMessage)),
      )
      window.onClosed(stop)
    },
  }
}
