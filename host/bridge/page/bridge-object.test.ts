import { expect, test, vi } from 'vitest'
import { PAGE_RECEIVE, PAGE_SEND } from '../../shell/desktop-shell'
import type { TarnForgeBridge } from '../channels'
import type { HostMessage, PageMessage } from '../messages'
import { createBridge } from './bridge-object'
import { connectToHost } from './host-connection'

vi.stubGlobal('__TARN_FORGE_HOST__', { platform: 'win32', runtime: '20.20.2' })
vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 Chrome/156.0.0.0 Safari/537.36' })

/** A bridge whose other end is the test. */
function openBridge() {
  const sent: PageMessage[] = []
  const page: Record<string, (text: string) => void> = {
    [PAGE_SEND]: (text) => sent.push(JSON.parse(text) as PageMessage),
  }
  const bridge = createBridge(connectToHost(page as unknown as Window))
  return { bridge, sent, tell: (message: HostMessage) => page[PAGE_RECEIVE](JSON.stringify(message)) }
}

test.each<[(bridge: TarnForgeBridge) => unknown, string, unknown[]]>([
  [({ git }) => git.status(), 'git:status', [{}]],
  [({ git }) => git.stageAll('C:/repo'), 'git:stage', [{ all: true, root: 'C:/repo' }]],
  [({ git }) => git.checkout('main', true), 'git:checkout', [{ name: 'main', create: true }]],
  [({ deployLedger }) => deployLedger.list(null), 'deployLedger:list', [{}]],
  [({ webLinks }) => webLinks.open('https://x'), 'weblinks:open', [{ url: 'https://x' }]],
  [({ settings }) => settings.set('autoSave', null), 'settings:set', ['autoSave', null]],
  [({ menuRelay }) => menuRelay('menu:view-zoom', 'in'), 'menu:relay', ['menu:view-zoom', 'in']],
])('%s travels on %s as %j', (call, channel, args) => {
  const { bridge, sent } = openBridge()
  call(bridge)
  expect(sent).toEqual([expect.objectContaining({ channel, args })])
})

test('every registration hears a push until its own remover is called', () => {
  const { bridge, tell } = openBridge()
  const heard = vi.fn()
  const remove = bridge.onMenuCommand(heard)
  bridge.onMenuCommand(heard)
  tell({ kind: 'push', channel: 'menu:command', args: ['menu:edit-find'] })
  remove()
  remove()
  tell({ kind: 'push', channel: 'menu:command', args: ['menu:open', 'a', 2] })
  expect(heard.mock.calls).toEqual([
    ['menu:edit-find', []],
    ['menu:edit-find', []],
    ['menu:open', ['a', 2]],
  ])
})

test('an answer reaches its own request, and none of the page that is there after a reload', async () => {
  const [before, after] = [openBridge(), openBridge()]
  const answers = [before, after].map(({ bridge }) => bridge.aot.root())
  const [old, current] = [before, after].map(({ sent: [message] }) => (message as { id: number }).id)
  after.tell({ kind: 'answer', id: old!, value: 'too late' })
  after.tell({ kind: 'failure', id: current!, message: 'nothing answers "aot:root" yet' })
  await expect(answers[1]).rejects.toThrow('nothing answers "aot:root" yet')
})
