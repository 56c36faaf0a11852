/*
 * Exercises the page's side of the bridge without a browser or a host. A plain object takes the
 * place of the page's window: what the bridge sends through it is parsed and collected, and the
 * test answers by calling the receiver that the connection puts on it. Both directions go through
 * JSON text, as they do between the page and the host.
 */
import { expect, test, vi } from 'vitest'
import type { ShownContext } from '../../environment/channels'
import { PAGE_RECEIVE, PAGE_SEND } from '../../shell/desktop-shell'
import type { TarnForgeBridge } from '../channels'
import type { HostMessage, PageMessage } from '../messages'
import { createBridge } from './bridge-object'
import { connectToHost } from './host-connection'

vi.stubGlobal('__TARN_FORGE_HOST__', { platform: 'win32', runtime: '20.20.2' })
vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 Chrome/156.0.0.0 Safari/537.36' })

/** Creates a bridge with the test in the place of the host. */
function openBridge() {
  const sent: PageMessage[] = []
  const page: Record<string, (text: string) => void> = {
    [PAGE_SEND]: (text) => sent.push(JSON.parse(text) as PageMessage),
  }
  const bridge = createBridge(connectToHost(page as unknown as Window))
  // The receiver is looked up at each call, because it exists only once `connectToHost` has run.
  return { bridge, sent, receive: (message: HostMessage) => page[PAGE_RECEIVE]!(JSON.stringify(message)) }
}

// Members with named fields pack their arguments into one object and leave out those that are
// missing or null, so `list(null)` sends `{}`. Others, such as `settings.set`, send the arguments
// as they are, null included.
test.each<[(bridge: TarnForgeBridge) => unknown, string, unknown[]]>([
  [({ git }) => git.status(), 'git:status', [{}]],
  [({ git }) => git.stageAll('C:/repo'), 'git:stage', [{ all: true, root: 'C:/repo' }]],
  [({ git }) => git.checkout('main', true), 'git:checkout', [{ name: 'main', create: true }]],
  [({ deployLedger }) => deployLedger.list(null), 'deployLedger:list', [{}]],
  [({ webLinks }) => webLinks.open('https://x'), 'weblinks:open', [{ url: 'https://x' }]],
  [({ settings }) => settings.set('autoSave', null), 'settings:set', ['autoSave', null]],
  [({ menuRelay }) => menuRelay('menu:view-zoom', 'in'), 'menu:relay', ['menu:view-zoom', 'in']],
])('%s is sent on %s as %j', (call, channel, args) => {
  const { bridge, sent } = openBridge()
  call(bridge)
  expect(sent).toEqual([expect.objectContaining({ channel, args })])
})

test('each registration receives pushes until it is unsubscribed', () => {
  const { bridge, receive } = openBridge()
  const listener = vi.fn()
  const unsubscribe = bridge.onMenuCommand(listener)
  bridge.onMenuCommand(listener)
  receive({ kind: 'push', channel: 'menu:command', args: ['menu:edit-find'] })
  unsubscribe()
  // A repeated unsubscribe must not remove the other registration of the same listener: two calls
  // for the first push and one for the second make three.
  unsubscribe()
  receive({ kind: 'push', channel: 'menu:command', args: ['menu:open', 'a', 2] })
  expect(listener.mock.calls).toEqual([
    ['menu:edit-find', []],
    ['menu:edit-find', []],
    ['menu:open', ['a', 2]],
  ])
})

test('a change belongs to the context in which the user chose it', async () => {
  const { bridge, sent, receive } = openBridge()
  const context = (number: number) => ({ number }) as ShownContext
  const dialog = bridge.currentContext()
  void dialog.models.delete('Isv')
  const { id } = sent[0] as { id: number }
  receive({ kind: 'response', id, value: context(3) })
  receive({ kind: 'push', channel: 'context:changed', args: [context(4), true] })
  // The dialog keeps context 3 although 4 is open by now; only a new `currentContext()` picks up
  // 4.
  void dialog.models.delete('Isv')
  void bridge.currentContext().models.delete('Isv')
  void bridge.models.delete('Isv')
  // One request for the open context and four deletes. The delete called directly on the bridge
  // carries no context, so three numbers remain.
  await expect.poll(() => sent.length).toBe(5)
  const changes = sent.flatMap((message) =>
    message.channel === 'models:delete' && 'context' in message ? message.context : [],
  )
  expect(changes.toSorted()).toEqual([3, 3, 4])
})

test('a response to a request from before a reload is ignored', async () => {
  const [before, after] = [openBridge(), openBridge()]
  const responses = [before, after].map(({ bridge }) => bridge.aot.root())
  const [old, current] = [before, after].map(({ sent: [message] }) => (message as { id: number }).id)
  // The two bridges stand for the page before and after a reload. Their ids have to differ: if
  // both requests had the same id, this late answer would resolve the new request and the failure
  // below would come to nothing.
  after.receive({ kind: 'response', id: old!, value: 'too late' })
  after.receive({ kind: 'failure', id: current!, message: 'index not ready' })
  await expect(responses[1]).rejects.toThrow('index not ready')
})
