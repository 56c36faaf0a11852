// Stands in for the bridge script: loaded before the page's own code.

declare global {
  /** What the page called on the bridge, oldest first: the member, then its arguments. */
  var calls: unknown[][]
  /** What a bridge request answers from now on; `{ ok: true }` unless set. */
  var answers: Record<string, unknown>
  /** Raises a push of the host: `push('layout.onToggleSidebar')`. */
  var push: (member: string, ...payload: unknown[]) => void
}

const listeners: Record<string, ((...payload: unknown[]) => void)[]> = {}
window.calls = []
window.answers = {}
window.push = (member, ...payload) => {
  for (const listener of listeners[member] ?? []) listener(...payload)
}

const member =
  (name: string) =>
  (listener: () => void, ...rest: unknown[]) => {
    if (/(^|\.)on[A-Z]/.test(name)) return void (listeners[name] ??= []).push(listener)
    window.calls.push([name, ...(listener === undefined ? [] : [listener]), ...rest])
    return Promise.resolve(window.answers[name] ?? { ok: true })
  }
const members = (prefix: string) => new Proxy({}, { get: (_, name: string) => member(prefix + name) })
const bridge = new Proxy(
  {},
  {
    get: (_, name: string) => (/^(menuRelay|onMenuCommand)$/.test(name) ? member(name) : members(`${name}.`)),
  },
)
Object.assign(window, { tarnForge: bridge })

export {}
