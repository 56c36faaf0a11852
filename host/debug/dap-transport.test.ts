import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { createDapTransport } from './dap-transport'

const frame = (body: string) => `Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`

function connect() {
  const [input, output] = [new PassThrough(), new PassThrough()]
  const seen: unknown[] = []
  const transport = createDapTransport(input, output, (line) => seen.push(line))
  transport.onMessage((message) => seen.push(message))
  transport.onClose(() => seen.push('closed'))
  return { input, output, seen, transport }
}

test.each([
  ['two frames', frame('{"a":"é€"}') + frame('null'), [{ a: 'é€' }, null]],
  ['other headers', 'X: 1\r\ncontent-length:1\r\n\r\n1', [1]],
  ['plain text between frames', `${frame('1')}listening…\n${frame('2')}`, [1, 2]],
  [
    'printed lengths',
    `sent Content-Length: 9 bytes\r\n\r\nContent-Length: 9\n${frame('1')}`,
    [expect.stringContaining('malformed'), 1],
  ],
  ['no length', `oops\r\n\r\n${frame('1')}`, ['[dap] malformed frame headers: oops', 1]],
  ['an empty body', frame('') + frame('1'), ['[dap] unparseable message body (0 bytes) — skipped', 1]],
])('reads %s, whole or byte by byte', (_name, text, expected) => {
  const bytes = Buffer.from(text)
  for (const chunks of [[bytes], [...bytes].map((byte) => Buffer.of(byte))]) {
    const { input, seen } = connect()
    for (const chunk of chunks) input.emit('data', chunk)
    expect(seen).toEqual(expected)
  }
})

test('skips megabytes of plain text in linear time', () => {
  const { input, seen } = connect()
  const chunk = Buffer.from(`${'printed instead of written to stderr '.repeat(1700)}\n`)
  const start = process.cpuUsage()
  for (let i = 0; i < 500; i++) input.emit('data', chunk)
  for (let i = 0; i < 500; i++) input.emit('data', Buffer.from('\r\n\r\n'))
  input.emit('data', Buffer.from(frame('1')))
  expect(seen).toEqual([expect.stringContaining('malformed frame headers'), 1])
  // A search through all the text for each chunk takes more than 10 s.
  expect(process.cpuUsage(start).user).toBeLessThan(3_000_000)
})

test('numbers what it sends, and closes once when a pipe breaks', () => {
  const { input, output, seen, transport } = connect()
  expect([transport.send({ a: 'é' }), transport.send({})]).toEqual([1, 2])
  // Since Node 26, each call returns one chunk.
  expect([output.read(), output.read()].join('')).toBe(frame('{"a":"é","seq":1}') + frame('{"seq":2}'))
  output.emit('error', new Error('EPIPE'))
  expect(transport.send({})).toBe(0)
  input.emit('end')
  expect(seen).toEqual(['closed'])
})

test('delivers nothing after a listener has disposed of it', () => {
  const { input, seen, transport } = connect()
  transport.onMessage(transport.dispose)
  input.emit('data', Buffer.from(frame('1') + frame('2')))
  input.emit('end')
  expect(seen).toEqual([1])
})
