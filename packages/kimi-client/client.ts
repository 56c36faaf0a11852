import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'
import { KimiApiError, RateLimitError } from './api-error'
import { readCompletion } from './read-completion'
import { CANCELLED, request } from './request'
import type { CompletionEvent, CompletionMessage, CompletionRequest, Connection } from './types'

export const DEFAULT_MODEL = 'kimi-k2.7-code-highspeed'

const MAX_RETRIES = 4
const RETRY_DELAY_MS = 1000
/** Limits are counted per minute. If waiting that long doesn't help, the user decides. */
const MAX_TOTAL_WAIT_MS = 60_000

/** Streams one completion, retrying after a rate limit. Rejects with a `KimiApiError`, also when it is aborted. */
export async function streamChatCompletion(
  completion: CompletionRequest,
  onEvent: (event: CompletionEvent) => void,
): Promise<void> {
  const { signal, retryDelayMs = RETRY_DELAY_MS } = completion
  const body = requestBody(completion)
  let totalWaitMs = 0
  for (let retries = 0; ; retries++) {
    try {
      return await readCompletion(request(completion, 'chat/completions', body), onEvent, completion.apiKey)
    } catch (error) {
      if (!(error instanceof RateLimitError) || retries === MAX_RETRIES) throw error
      // The wait that the service names can be too short.
      const waitMs = Math.max((error.retryAfterSeconds ?? 0) * 1000, retryDelayMs * 2 ** retries)
      totalWaitMs += waitMs
      if (totalWaitMs > MAX_TOTAL_WAIT_MS) throw error
      await delay(waitMs, undefined, { signal }).catch(() => {
        throw new KimiApiError(CANCELLED)
      })
    }
  }
}

/** Returns the identifiers of the models that the key may use. */
export async function listModels(connection: Connection): Promise<string[]> {
  const body = parseJson(await text(request(connection, 'models')))
  if (!isRecord(body) || !Array.isArray(body.data))
    throw new KimiApiError('request failed: unreadable model list')
  return body.data.flatMap((model) => (isRecord(model) && typeof model.id === 'string' ? [model.id] : []))
}

/** Has no temperature or other sampling parameters, because the service refuses them. */
function requestBody({ model = DEFAULT_MODEL, systemPrompt, messages, tools = [] }: CompletionRequest) {
  return {
    model,
    stream: true,
    messages: [
      ...(systemPrompt ? [{ role: 'system', content: systemPrompt }] : []),
      ...messages.filter((message) => !isEmptyReply(message)).map(toWireMessage),
    ],
    ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
  }
}

function isEmptyReply({ role, content, toolCalls }: CompletionMessage): boolean {
  return role === 'assistant' && !content?.trim() && !toolCalls?.length
}

function toWireMessage({ role, content, toolCalls, reasoning, toolCallId }: CompletionMessage) {
  if (!toolCalls?.length) return { role, content, tool_call_id: toolCallId }
  return {
    role,
    content,
    // The service refuses tool calls without reasoning, but accepts a single space.
    reasoning_content: reasoning || ' ',
    tool_calls: toolCalls.map(({ id, name, arguments: args }) => ({
      id,
      type: 'function',
      function: { name, arguments: args.trim() || '{}' },
    })),
  }
}
