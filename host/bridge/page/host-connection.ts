import { createEmitter, type Emitter } from '@tarn-forge/common/emitter'
import { PAGE_RECEIVE, PAGE_SEND } from '../../shell/desktop-shell'
import type { HostMessage, PageMessage } from '../messages'

export interface HostConnection {
  request(channel: string, args: unknown[]): Promise<unknown>
  send(channel: string, args: unknown[]): void
  /** Answers the remover of exactly this registration. */
  listen(channel: string, listener: (...payload: unknown[]) => void): () => void
}

type Line = Record<string, unknown>

/** Takes the shell's line off the window, so that no page code can speak to the host past the bridge. */
export function connectToHost(page: Window): HostConnection {
  const line = page as unknown as Line
  const sendText = line[PAGE_SEND] as (text: string) => void
  const answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const pushes = new Map<string, Emitter<unknown[]>>()
  // Numbers of its own for each document: a late answer to the one before a reload finds nobody here.
  let lastId = Math.floor(Math.random() * 2 ** 52)

  const post = (message: PageMessage) => sendText(JSON.stringify(message, refuseLiveValues))

  function receive(text: string) {
    const message = JSON.parse(text) as HostMessage
    if (message.kind === 'push') {
      pushes.get(message.channel)?.emit(...message.args)
      return
    }
    const waiting = answers.get(message.id)
    answers.delete(message.id)
    if (message.kind === 'answer') waiting?.resolve(message.value)
    else waiting?.reject(new Error(message.message))
  }

  delete line[PAGE_SEND]
  Object.defineProperty(page, PAGE_RECEIVE, { value: receive })

  return {
    request(channel, args) {
      return new Promise((resolve, reject) => {
        const id = ++lastId
        post({ kind: 'request', id, channel, args: withoutTrailingGaps(args) })
        answers.set(id, { resolve, reject })
      })
    },
    send: (channel, args) => post({ kind: 'send', channel, args: withoutTrailingGaps(args) }),
    listen(channel, listener) {
      const emitter = pushes.get(channel) ?? createEmitter<unknown[]>()
      pushes.set(channel, emitter)
      return emitter.on(listener)
    },
  }
}

/** JSON would turn an argument that was left out into null, and the handler's default would not apply. */
function withoutTrailingGaps(args: unknown[]): unknown[] {
  let length = args.length
  while (length > 0 && args[length - 1] === undefined) length--
  return args.slice(0, length)
}

/** Only plain data travels; JSON alone would drop these without a word. */
function refuseLiveValues(key: string, value: unknown): unknown {
  if (typeof value === 'function' || typeof value === 'symbol') {
    throw new TypeError(`"${key}" can't be sent to the host: only plain data can`)
  }
  return value
}
