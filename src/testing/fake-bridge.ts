// Replaces the bridge script in test pages; it is loaded before the page's own code.
import { createEmitter } from '@tarn-forge/common/emitter'
import type { TarnForgeBridge } from '../../host/bridge/channels'
import { type BridgeMember, bridgeTable } from '../../host/bridge/table'
import { guardPresses } from '../dom/press-guard'

type Table = typeof bridgeTable
/** The bridge's functions of one kind, keyed by "namespace.member". */
type MembersOfKind<Kind> = {
  [Entry in {
    [N in keyof Table]: {
      [M in keyof Table[N] & string]: Table[N][M] extends { kind: Kind }
        ? { name: `${N}.${M}`; call: TarnForgeBridge[N][M & keyof TarnForgeBridge[N]] }
        : never
    }[keyof Table[N] & string]
  }[keyof Table] as Entry['name']]: Entry['call']
}
type Requests = MembersOfKind<'request'>
type Pushes = MembersOfKind<'push'> & Pick<TarnForgeBridge, 'onMenuCommand'>

export type RequestName = keyof Requests
export type CallName = RequestName | keyof MembersOfKind<'send'> | 'menuRelay'
export type PushName = keyof Pushes
export type Response<M extends RequestName> = Awaited<ReturnType<Requests[M]>>
export type Payload<M extends PushName> = Parameters<Parameters<Pushes[M]>[0]>

type Answer<M extends RequestName> =
  | Response<M>
  | Promise<Response<M>>
  | ((...args: Parameters<Requests[M]>) => Response<M> | Promise<Response<M>>)

declare global {
  /** The page's requests and one-way messages, oldest first: the member name, then its arguments. */
  var calls: [CallName, ...unknown[]][]
  /**
   * The response to each request: a value, a promise, or a function of the arguments, which may throw.
   * A request without an entry is rejected.
   */
  var answers: { [M in RequestName]?: Answer<M> }
  /** Simulates a push from the host: `push('layout.onToggleSidebar')`. */
  var push: <M extends PushName>(member: M, ...payload: Payload<M>) => void
  /** The pushes that the page has subscribed to. */
  var subscribed: Set<string>
}

// In a real window the shell's script does this.
guardPresses()

const pushed = createEmitter<[member: string, payload: unknown[]]>(reportError)

/** Every file is the user's own, belongs to the open metadata folder, and is opened under the requested path. */
const defaultAnswers: typeof answers = {
  'files.documentPath': (path) => path,
  'files.overwritingOwner': null,
  'git.metadataPath': (path) => path,
}

function fakeMember(name: string, kind: BridgeMember['kind']) {
  const record = (...args: unknown[]) => void window.calls.push([name as CallName, ...args])
  switch (kind) {
    case 'push':
      return (listener: (...payload: unknown[]) => void) => {
        window.subscribed.add(name)
        return pushed.on((member, payload) => member === name && listener(...payload))
      }
    case 'send':
      return record
    case 'request':
      return async (...args: unknown[]) => {
        record(...args)
        const known = name in window.answers ? window.answers : defaultAnswers
        if (!(name in known)) throw new Error(`the test arranged no answer for ${name}`)
        const answer = known[name as RequestName]
        return typeof answer === 'function' ? answer(...args) : answer
      }
  }
}

const namespaces = Object.entries<Record<string, BridgeMember>>(bridgeTable).map(([namespace, members]) => [
  namespace,
  Object.fromEntries(
    Object.entries(members).map(([name, { kind }]) => [name, fakeMember(`${namespace}.${name}`, kind)]),
  ),
])

window.calls = []
window.subscribed = new Set()
window.answers = {}
window.push = (member, ...payload) => pushed.emit(member, payload)
Object.assign(window, {
  tarnForge: {
    ...Object.fromEntries(namespaces),
    currentContext: () => window.tarnForge,
    menuRelay: fakeMember('menuRelay', 'send'),
    onMenuCommand: fakeMember('onMenuCommand', 'push'),
  },
})
