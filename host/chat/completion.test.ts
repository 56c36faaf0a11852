// Tests the client package against the stand-in server, whose test helper a package can't import.
import { setTimeout as delay } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { type CompletionEvent, type CompletionRequest, streamChatCompletion } from '@tarn-forge/kimi-client'
import { expect, test } from 'vitest'
import { startChatServer } from '../testing/chat-server'

const RATE_LIMIT = { status: 429, type: 'rate_limit_reached_error', message: 'max RPM: 3' }
/**
 * A null wait means that the error names none; the row with "90 seconds" expects 90 instead.
 */
const RETRYABLE = { retryable: true, retryAfterSeconds: null }
const HTML = { 'Content-Type': 'text/html; charset=utf-8' }
const FINAL = { retryable: false, retryAfterSeconds: null }

async function start(steps: object[], options: Partial<CompletionRequest> = {}) {
  const server = await startChatServer()
  await server.play(...steps)
  const events: CompletionEvent[] = []
  // `complete` in chat-turn.ts leaves such an empty assistant message behind when a stream fails
  // before its first text, so a later request can contain one.
  const messages: CompletionRequest['messages'] = [
    { role: 'assistant', content: '' },
    { role: 'user', content: 'hi' },
  ]
  // `options` comes last, so a test can replace even `baseUrl` or the delay of 1 ms that keeps
  // retries short.
  const request = { apiKey: 'sk-secret', baseUrl: server.baseUrl, retryDelayMs: 1, messages, ...options }
  return { server, events, run: () => streamChatCompletion(request, (event) => events.push(event)) }
}

test('joins split characters and call fragments, after waiting out a rate limit', async () => {
  // Each ü takes two bytes in UTF-8, so a chunk can end in the middle of one.
  const args = JSON.stringify({ path: 'ü'.repeat(60) })
  const { events, run } = await start([
    RATE_LIMIT,
    { text: '5€ 😀', toolCalls: [{ name: 'read', arguments: args }] },
  ])
  await run()
  expect(events.slice(1)).toEqual([
    { type: 'token', text: '5€ ' },
    { type: 'token', text: '😀' },
    { type: 'toolCall', call: { id: 'read:0', name: 'read', arguments: args } },
    { type: 'done', finishReason: 'tool_calls' },
  ])
})

test.each<[object, Partial<CompletionRequest>, RegExp, object]>([
  [{ ...RATE_LIMIT, repeat: true }, {}, /^rate limit: max RPM: 3$/, RETRYABLE],
  [
    { ...RATE_LIMIT, message: 'try again after 90 seconds' },
    {},
    /retry-after 90s/,
    { retryable: true, retryAfterSeconds: 90 },
  ],
  [
    { status: 429, type: 'exceeded_current_quota_error', message: 'check your plan' },
    {},
    /^check your plan$/,
    RETRYABLE,
  ],
  [{ status: 401, message: 'bad key sk-secret' }, {}, /^bad key \[key\]$/, FINAL],
  [{ end: 'error', message: 'bad key sk-secret' }, {}, /: bad key \[key\]$/, RETRYABLE],
  [{ status: 502, body: '<html>', headers: HTML }, {}, /^Bad Gateway$/, RETRYABLE],
  [{ status: 200, body: '<html>', headers: HTML }, {}, /^a web page of 127.0.0.1:\d+ came/, RETRYABLE],
  [
    { status: 302, headers: { Location: 'https://login.example/?a=1' } },
    {},
    /^a web page of login.example came/,
    RETRYABLE,
  ],
  [{ toolCalls: [{ name: 'write' }], end: 'cut' }, {}, /^stream interrupted: the server closed/, RETRYABLE],
  [{ toolCalls: [{ name: 'write' }], end: 'early' }, {}, /^stream interrupted/, RETRYABLE],
  [{ end: 'hang' }, { silenceTimeoutMs: 100 }, /no data for 0.1 s/, RETRYABLE],
  [{}, { baseUrl: 'http://127.0.0.1:1' }, /^request failed/, RETRYABLE],
  [{}, { baseUrl: 'http://example.com/v1' }, /must be https/, FINAL],
])('%j with %j fails with %s', async (step, options, message, advice) => {
  const { events, run } = await start([step], options)
  await expect(run()).rejects.toMatchObject({ message: expect.stringMatching(message), ...advice })
  // Only reasoning may come before a failure. The `write` calls that were cut off must not be
  // passed on as if they were complete.
  expect(events.filter(({ type }) => type !== 'reasoning')).toEqual([])
})

// The first step leaves the client waiting for data, the second waiting for its next attempt,
// which 59 seconds keep from starting during the test.
test.each([{ end: 'hang' }, RATE_LIMIT])('an abort ends the wait after %j', async (step) => {
  const controller = new AbortController()
  const { server, run } = await start([step], { signal: controller.signal, retryDelayMs: 59_000 })
  const outcome = run().catch((error: Error) => error.message)
  // Aborting earlier could end the run before anything was sent, and neither wait would be tested.
  await expect.poll(server.requests).toHaveLength(1)
  controller.abort()
  expect(await outcome).toBe('the request was cancelled')
  // The single entry also proves that no retry followed the abort.
  await expect.poll(server.requests).toMatchObject([{ closed: true }])
})

// With 60 seconds of allowed silence, only the abort can end the first case in time; the second is
// never aborted.
test.each<[string, number, RegExp]>([
  ['an abort', 60_000, /^the request was cancelled$/],
  ['silence', 1000, /^stream interrupted: no data for 1 s$/],
])('%s ends a reply that has survived garbage collections', async (cause, silenceTimeoutMs, message) => {
  setFlagsFromString('--expose-gc')
  // The flag affects only contexts created after it was set, so `gc` is taken from a new one.
  const collectGarbage: () => void = runInNewContext('gc')
  const controller = new AbortController()
  const { server, events, run } = await start([{ text: 'a', end: 'hang' }], {
    signal: controller.signal,
    silenceTimeoutMs,
  })
  const outcome = run().catch((error: Error) => error.message)
  // An event precedes the first token, so two events mean that "a" has arrived and the reply is
  // being read.
  await expect.poll(() => events).toHaveLength(2)
  // Five rounds take about 100 ms, well below the 1000 ms of silence. A timer or abort listener
  // that was only weakly held could be lost here, and the reply would never end.
  for (let count = 0; count < 5; count++) {
    await delay(20) // Finalizers run between collections.
    collectGarbage()
  }
  if (cause === 'an abort') controller.abort()
  expect(await Promise.race([outcome, delay(5000, 'still running')])).toMatch(message)
  await expect.poll(server.requests).toMatchObject([{ closed: true }])
})
