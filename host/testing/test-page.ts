import { errorFromFailure, type HostMessage } from '../bridge/messages'
import { createRouter } from '../bridge/router'
import type { ShellWindow } from '../shell/desktop-shell'

/** A router with one page that needs no browser: tests ask a service the way the workbench does. */
export function testPage() {
  let deliver = (_message: string) => {}
  let requests = 0
  const answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const pushes: unknown[][] = []

  const window: Partial<ShellWindow> = {
    isOpen: true,
    post(text) {
      const message = JSON.parse(text) as HostMessage
      if (message.kind === 'push') pushes.push([message.channel, ...message.args])
      else if (message.kind === 'response') answers.get(message.id)?.resolve(message.value)
      else answers.get(message.id)?.reject(errorFromFailure(message))
    },
    onMessage(listener) {
      deliver = listener
      return () => {}
    },
    onClosed: () => () => {},
  }
  const page = window as ShellWindow
  const router = createRouter(
    () => [page],
    (error) => {
      throw error
    },
  )
  router.connect(page)

  return {
    router,
    window: page,
    /** Every push so far: its channel, then its payload. */
    pushes,
    /** Sends on a one-way channel. */
    send(channel: string, ...args: unknown[]) {
      deliver(JSON.stringify({ kind: 'send', channel, args }))
    },
    request(channel: string, ...args: unknown[]): Promise<unknown> {
      const id = ++requests
      return new Promise((resolve, reject) => {
        answers.set(id, { resolve, reject })
        deliver(JSON.stringify({ kind: 'request', id, channel, args }))
      })
    },
  }
}
