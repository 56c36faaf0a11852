import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { testHost } from '../testing/test-host'
import { startLanguageService } from './start'

// A fake server that echoes requests. Some methods simulate failures.
const SERVER = `
let root
let input = Buffer.alloc(0)
process.stdin.on('data', (chunk) => {
  input = Buffer.concat([input, chunk])
  for (;;) {
    const [head, length] = /^Content-Length: (\\d+)[^]*?\\r\\n\\r\\n/.exec(input.toString('latin1')) ?? []
    if (!head || input.length < head.length + Number(length)) return
    const end = head.length + Number(length)
    handle(JSON.parse(input.subarray(head.length, end)))
    input = input.subarray(end)
  }
})
function send(message) {
  const body = JSON.stringify({ jsonrpc: '2.0', ...message })
  process.stdout.write('Content-Length: ' + Buffer.byteLength(body) + '\\r\\n\\r\\n' + body)
}
function handle({ id, method, params }) {
  if (method === 'crash') process.exit(3)
  else if (method === 'failToAttach') send({ method: 'telemetry/event', params: { event: 'xpp/indexAttachFailed', message: 'damaged' } })
  else if (method === 'refuse') send({ id, error: { code: 1, message: 'no such thing' } })
  else if (method === 'initialize') {
    root = params.rootUri
    send({ id, result: { capabilities: {}, xpp: { languageFeatures: 'full' } } })
  } else if (method === 'root') send({ id, result: root })
  else if (method === 'pid') send({ id, result: process.pid })
  else if (id === undefined) send({ method: 'textDocument/publishDiagnostics', params: { method, params } })
  else if (method !== 'hang') send({ id, result: { method, params } })
}
`

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

function startHost(server = SERVER) {
  const program = join(tempFolder({ 'server.mjs': server }), 'server.mjs')
  const host = testHost()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const client = startLanguageService(host, program)
  onTestFinished(host.emitWillQuit)
  const lsp = () => host.status.snapshot().lsp
  return { ...host, client, lsp, log: () => host.status.logTail('lsp').map((line) => line.slice(9)) }
}

/** Polls without timers, so that it also works while the test uses a fake clock. */
async function until(condition: () => boolean) {
  while (!condition()) await nextTurn()
}

const fleet = { root: '/fleet', configId: null }
const ships = { root: '/ships', configId: null }

test('requests, notifications and diagnostics are relayed', async () => {
  const { client, request, send, pushes, lsp } = startHost()
  await expect(request('xpp-lsp:request', 'textDocument/hover', {})).rejects.toThrow('not running')
  client.startXppLanguageServer(fleet)
  client.notifyIndexReady('/index.db')
  expect(await request('xpp-lsp:request', 'textDocument/hover', { a: 1 })).toEqual({
    method: 'textDocument/hover',
    params: { a: 1 },
  })
  await expect(request('xpp-lsp:request', 'refuse', {})).rejects.toThrow('no such thing')
  send('xpp-lsp:notify', 'textDocument/didOpen', { b: 2 })
  await until(() => pushes.length === 3)
  expect(pushes).toEqual(
    [
      { method: 'xpp/indexReady', params: { dbPath: '/index.db' } },
      { method: 'initialized', params: {} },
      { method: 'textDocument/didOpen', params: { b: 2 } },
    ].map((params) => ['xpp-lsp:publishDiagnostics', params]),
  )
  expect(lsp()).toMatchObject({ state: 'connected', dbAttached: true, languageFeatures: 'full' })

  send('xpp-lsp:notify', 'failToAttach', {})
  await until(() => lsp().dbAttached === false)
  expect(lsp().lastError).toBe('damaged')
})

test('a root switch restarts the server without reporting the old one as failed', async () => {
  const { client, request, pushes, lsp, log } = startHost()
  client.startXppLanguageServer(fleet)
  await until(() => lsp().state === 'connected')
  const pid = (await request('xpp-lsp:request', 'pid', {})) as number
  const open = request('xpp-lsp:request', 'hang', {})
  client.restartXppLanguageServer(ships)
  await expect(open).rejects.toThrow()
  expect(pushes).toContainEqual(['xpp-lsp:restarted'])
  await until(() => lsp().state === 'connected')
  await expectProcessGone(pid)
  expect(await request('xpp-lsp:request', 'root', {})).toBe(pathToFileURL('/ships').href)
  expect(console.error).not.toHaveBeenCalled()
  expect(log()).toEqual([
    'attaching',
    'connected, waiting for the metadata index',
    'attaching',
    'connected, waiting for the metadata index',
  ])
})

test('a crashed server is restarted and the pages are notified', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { client, send, pushes, lsp, log } = startHost()
  client.startXppLanguageServer(fleet)
  await until(() => lsp().state === 'connected')
  send('xpp-lsp:notify', 'crash', {})
  await until(() => lsp().state === 'down')
  expect(pushes).not.toContainEqual(['xpp-lsp:restarted'])
  vi.advanceTimersByTime(2000)
  expect(pushes).toContainEqual(['xpp-lsp:restarted'])
  await until(() => lsp().state === 'connected')
  expect(log().slice(-3)).toEqual([
    'down: exit code 3',
    'attaching (retry 1)',
    'connected, waiting for the metadata index',
  ])
})

test('a server that keeps crashing is restarted ever later, and soon again after a stable run', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const { client, send, pushes, lsp, log } = startHost()
  client.startXppLanguageServer(fleet)
  const textDocument = { uri: 'file:///a.xpp', text: '' }
  send('xpp-lsp:notify', 'textDocument/didOpen', { textDocument })
  const crashAfter = async (uptime: number, delay: number) => {
    await until(() => lsp().state === 'connected')
    vi.advanceTimersByTime(uptime)
    send('xpp-lsp:notify', 'crash', {})
    await until(() => lsp().state === 'down')
    // The diagnostics of the dead server are cleared.
    expect(pushes.at(-1)).toEqual(['xpp-lsp:publishDiagnostics', { uri: textDocument.uri, diagnostics: [] }])
    vi.advanceTimersByTime(delay - 1)
    expect(lsp().state).toBe('down')
    vi.advanceTimersByTime(1)
    expect(lsp().state).toBe('attaching')
  }
  for (const delay of [2000, 4000, 8000]) await crashAfter(0, delay)
  await crashAfter(60_000, 2000)
  expect(log().at(-1)).toBe('attaching (retry 1)')
})

test('a server that fails to start is tried three times', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { client, lsp, log } = startHost("console.error('no such module'); process.exit(1)")
  client.startXppLanguageServer(fleet)
  for (const wait of [2000, 4000, 60_000]) {
    await until(() => lsp().state === 'down')
    vi.advanceTimersByTime(wait)
  }
  const failure = ['down: exit code 1', 'stderr tail: no such module\n']
  expect(log()).toEqual([
    'attaching',
    ...failure,
    'attaching (retry 1)',
    ...failure,
    'attaching (retry 2)',
    ...failure,
  ])
})
