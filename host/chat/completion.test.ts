// Tests the client package against the stand-in server, whose test helper a package can't import.
import { type CompletionEvent, type CompletionRequest, streamChatCompletion } from '@tarn-forge/kimi-client'
import { expect, test } from 'vitest'
import { startChatServer } from '../testing/chat-server'

const RATE_LIMIT = { status: 429, type: 'rate_limit_reached_error', message: 'max RPM: 3' }

async function start(steps: object[], options: Partial<CompletionRequest> = {}) {
  const server = await startChatServer()
  await server.play(...steps)
  const events: CompletionEvent[] = []
  const messages: CompletionRequest['messages'] = [
    { role: 'assistant', content: '' },
    { role: 'user', content: 'hi' },
  ]
  const request = { apiKey: 'sk-secret', baseUrl: server.baseUrl, retryDelayMs: 1, messages, ...options }
  return { server, events, run: () => streamChatCompletion(request, (event) => events.push(event)) }
}

test('joins split characters and call fragments, after waiting out a rate limit', async () => {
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

test.each<[object, Partial<CompletionRequest>, RegExp]>([
  [{ ...RATE_LIMIT, repeat: true }, {}, /^rate limit: max RPM: 3$/],
  [{ ...RATE_LIMIT, message: 'try again after 90 seconds' }, {}, /retry-after 90s/],
  [
    { status: 429, type: 'exceeded_current_quota_error', message: 'check your plan' },
    {},
    /^check your plan$/,
  ],
  [{ status: 401, message: 'bad key sk-secret' }, {}, /^bad key \[key\]$/],
  [{ status: 502, body: '<html>' }, {}, /^Bad Gateway$/],
  [{ toolCalls: [{ name: 'write' }], end: 'cut' }, {}, /^stream interrupted/],
  [{ toolCalls: [{ name: 'write' }], end: 'early' }, {}, /^stream interrupted/],
  [{ end: 'hang' }, { silenceTimeoutMs: 100 }, /no data for 0.1 s/],
  [{}, { baseUrl: 'http://127.0.0.1:1' }, /^request failed/],
  [{}, { baseUrl: 'http://example.com/v1' }, /must be https/],
])('%j with %j fails with %s', async (step, options, message) => {
  const { events, run } = await start([step], options)
  await expect(run()).rejects.toThrow(message)
  expect(events.filter(({ type }) => type !== 'reasoning')).toEqual([])
})

test.each([{ end: 'hang' }, RATE_LIMIT])('an abort ends the wait after %j', async (step) => {
  const controller = new AbortController()
  const { server, run } = await start([step], { signal: controller.signal, retryDelayMs: 59_000 })
  const outcome = run().catch((error: Error) => error.message)
  await expect.poll(server.requests).toHaveLength(1)
  controller.abort()
  expect(await outcome).toBe('the request was cancelled')
  await expect.poll(server.requests).toMatchObject([{ closed: true }])
})
