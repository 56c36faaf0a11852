/*
 * Turns the bridge table into the frozen API object that page code calls, with each member
 * forwarding to the host connection. Requests return the host's promise, sends return nothing, and
 * push members register a listener. `currentContext` returns a second set of the same namespaces,
 * which holds just the requests marked with `uses` and sends a context number with them, so that
 * the router can refuse a request once another context is open.
 */
import type { ShownContext } from '../../environment/channels'
import type { ContextBridge, TarnForgeBridge } from '../channels'
import {
  type BridgeMember,
  bridgeTable,
  MENU_COMMAND_CHANNEL,
  MENU_RELAY_CHANNEL,
  menuPushChannels,
  type RequestMember,
} from '../table'
import type { HostConnection } from './host-connection'

/** Filled in by the host when it injects the script into a window. */
declare const __TARN_FORGE_HOST__: { platform: string; runtime: string }

type Listener = (...payload: unknown[]) => void

export function createBridge(host: HostConnection): TarnForgeBridge {
  const { platform, runtime } = __TARN_FORGE_HOST__
  const [, shell = ''] = /Chrome\/([\d.]+)/.exec(navigator.userAgent) ?? []
  const namespaces = Object.entries<Record<string, BridgeMember>>(bridgeTable).map(([name, members]) => [
    name,
    Object.freeze(
      Object.fromEntries(Object.entries(members).map(([key, member]) => [key, memberFunction(host, member)])),
    ),
  ])
  return Object.freeze({
    ...Object.fromEntries(namespaces),
    currentContext: followContext(host),
    platform,
    versions: Object.freeze({ shell, runtime }),
    // The host would send the rows of the page back, and the next keys would overtake them.
    menuRelay: (channel: string, ...args: unknown[]) =>
      menuPushChannels.has(channel)
        ? host.deliver(channel, args)
        : host.send(MENU_RELAY_CHANNEL, [channel, ...args]),
    onMenuCommand: (listener: (channel: string, args: unknown[]) => void) =>
      host.listen(MENU_COMMAND_CHANNEL, (channel, ...args) => listener(String(channel), args)),
  }) as TarnForgeBridge
}

/** Returns the function that ties requests to the context that is open when it is called. */
function followContext(host: HostConnection): TarnForgeBridge['currentContext'] {
  // Replaced as a whole on each change, never updated: a context bridge that the page still holds
  // keeps sending its old number.
  let current: ContextBridge | undefined
  const readNumber = async () => ((await host.request('context:get', [])) as ShownContext).number
  host.listen('context:changed', (context) => {
    current = createContextBridge(host, Promise.resolve((context as ShownContext).number))
  })
  return () => {
    // Reached without a value only before the first "context:changed". The promise is stored, not
    // the number, so this function can return at once and the calls wait for it.
    current ??= createContextBridge(host, readNumber())
    return current
  }
}

function createContextBridge(host: HostConnection, context: Promise<number>): ContextBridge {
  const changes = (members: Record<string, BridgeMember>) =>
    Object.entries(members).flatMap(([name, member]) => {
      if (member.kind !== 'request' || !member.uses) return []
      // The arguments are shaped before the wait for the number, so `fields` are read as they were
      // at the call.
      const call = async (...args: unknown[]) =>
        host.request(member.channel, shapeArguments(member, args), await context)
      return [[name, call]]
    })
  return Object.freeze(
    Object.fromEntries(
      Object.entries<Record<string, BridgeMember>>(bridgeTable).map(([name, members]) => [
        name,
        Object.freeze(Object.fromEntries(changes(members))),
      ]),
    ),
  ) as ContextBridge
}

function memberFunction(host: HostConnection, member: BridgeMember) {
  switch (member.kind) {
    case 'push':
      return (listener: Listener) => host.listen(member.channel, listener)
    case 'send':
      return (...args: unknown[]) => host.send(member.channel, args)
    case 'request':
      return (...args: unknown[]) => host.request(member.channel, shapeArguments(member, args))
  }
}

function shapeArguments({ fields, fixed, orEmpty }: RequestMember, args: unknown[]): unknown[] {
  // `git.stageAll('/repo')` has `fields` ['root'] and `fixed` { all: true }, and sends [{ all:
  // true, root: '/repo' }].
  if (fields) return [{ ...fixed, ...Object.fromEntries(fields.map((field, index) => [field, args[index]])) }]
  // With `orEmpty`, arguments after the first are dropped.
  return orEmpty ? [args[0] ?? {}] : args
}
