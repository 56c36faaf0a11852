import { createEmitter } from '@tarn-forge/common/emitter'
import { errorFromFailure, type HostMessage } from '../bridge/messages'
import { createRouter } from '../bridge/router'
import { createOpenContext } from '../environment/open-context'
import type { ShellWindow } from '../shell/desktop-shell'

/**
 * A router connected to one fake page, so that tests can call services as the workbench does, without a browser.
 * Pass the router of another page to get a second window of the same host.
 */
export function testPage(
  sharedRouter?: ReturnType<typeof createRouter>,
  openContext = createOpenContext({}),
) {
  let deliver = (_message: string) => {}
  let lastRequestId = 0
  const pendingRequests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const unloaded = createEmitter<[]>()
  const pushes: unknown[][] = []

  const window: Partial<ShellWindow> = {
    isOpen: true,
    post(text) {
      const message = JSON.parse(text) as HostMessage
      if (message.kind === 'push') pushes.push([message.channel, ...message.args])
      else if (message.kind === 'response') pendingRequests.get(message.id)?.resolve(message.value)
      else pendingRequests.get(message.id)?.reject(errorFromFailure(message))
    },
    onMessage(listener) {
      deliver = listener
      return () => {}
    },
    onUnloaded: unloaded.on,
    onClosed: () => () => {},
  }
  const page = window as ShellWindow
  const router =
    sharedRouter ??
    createRouter(
      () => [page],
      openContext,
      (error) => {
        throw error
      },
    )
  router.connect(page)

  function request(channel: string, args: unknown[], context?: number): Promise<unknown> {
    const id = ++lastRequestId
    return new Promise((resolve, reject) => {
      pendingRequests.set(id, { resolve, reject })
      deliver(JSON.stringify({ kind: 'request', id, channel, args, context }))
    })
  }

  return {
    router,
    window: page,
    /** Every push so far: its channel, then its payload. */
    pushes,
    /** Tells the host that the page is being reloaded. */
    unload: unloaded.emit,
    /** Sends on a one-way channel. */
    send(channel: string, ...args: unknown[]) {
      deliver(JSON.stringify({ kind: 'send', channel, args }))
    },
    request: (channel: string, ...args: unknown[]) => request(channel, args),
    /** Like `request`, from a dialog that was opened in the context with this number. */
    requestFrom: (context: number, channel: string, ...args: unknown[]) => request(channel, args, context),
  }
}
