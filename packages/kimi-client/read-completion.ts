/*
 * Passes reasoning and text on as they arrive, but gathers the fragments of tool calls until the
 * stream has ended. Each data block goes through the event parser to `readChunk`, which updates
 * the calls and the finish reason that the end of `readCompletion` evaluates. Interruptions are
 * thrown as connection errors, not as `RateLimitError`, so `streamChatCompletion` doesn't retry
 * them and repeat events already delivered.
 */
import { parseJson } from '@tarn-forge/common/parse-json'
import { isRecord } from '@tarn-forge/common/type-guards'
import { createParser } from 'eventsource-parser'
import { connectionError, readError } from './api-error'
import type { ChatToolCall, CompletionEvent } from './types'

/** Turns the text of an event stream into events. Rejects if the stream is incomplete. */
export async function readCompletion(
  stream: AsyncIterable<string>,
  onEvent: (event: CompletionEvent) => void,
  apiKey: string,
): Promise<void> {
  const calls = new Map<number, ChatToolCall>()
  let finishReason: string | null = null
  let isDone = false

  function readChunk(chunk: unknown) {
    if (!isRecord(chunk)) throw connectionError('stream interrupted: the service sent unreadable data')
    const error = readError(chunk, apiKey)
    if (error)
      throw connectionError(`stream interrupted: ${error.message ?? 'the service reported an error'}`)
    // Only the first choice is read. A chunk without choices yields no events and leaves the
    // finish reason as it was.
    const [choice] = recordsOf(chunk.choices)
    const delta = isRecord(choice?.delta) ? choice.delta : {}
    const reasoning = textOf(delta.reasoning_content)
    const text = textOf(delta.content)
    if (reasoning) onEvent({ type: 'reasoning', text: reasoning })
    if (text) onEvent({ type: 'token', text })
    for (const fragment of recordsOf(delta.tool_calls)) addFragment(calls, fragment)
    // An empty or null reason doesn't erase an earlier one: "stop" followed by null stays "stop".
    finishReason = textOf(choice?.finish_reason) || finishReason
  }

  const parser = createParser({
    onEvent({ data }) {
      // One piece of text can hold several events, so those after the end mark are skipped here,
      // before the loop below can break.
      if (data === '[DONE]') isDone = true
      else if (data && !isDone) readChunk(parseJson(data))
    },
  })
  for await (const text of stream) {
    parser.feed(text)
    // Leaving the loop also ends the generator behind `stream`, which closes the connection.
    if (isDone) break
  }
  // Either sign of completion is enough: the end mark or a finish reason.
  if (!isDone && !finishReason) throw connectionError('stream interrupted: the reply ended early')
  // The map keeps the order of arrival, so the calls are sorted by index.
  for (const [index, call] of [...calls].sort(([a], [b]) => a - b)) {
    // A call without an id gets one from its name and index, such as "search:0", which differs for
    // each call.
    onEvent({ type: 'toolCall', call: { ...call, id: call.id || `${call.name}:${index}` } })
  }
  onEvent({ type: 'done', finishReason })
}

/** Only the first fragment of a call has its id and name. */
function addFragment(calls: Map<number, ChatToolCall>, fragment: Record<string, unknown>) {
  // Fragments without an index all join call 0.
  const index = typeof fragment.index === 'number' ? fragment.index : 0
  const part = isRecord(fragment.function) ? fragment.function : {}
  const call = calls.get(index) ?? { id: '', name: '', arguments: '' }
  call.id ||= textOf(fragment.id)
  call.name ||= textOf(part.name)
  // Arguments come in pieces: `{"a"` and then `:1}` give `{"a":1}`.
  call.arguments += textOf(part.arguments)
  calls.set(index, call)
}

function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
