import type { ToolDispatchResult } from '@tarn-forge/ai-tools'
import type {
  ChatToolCall,
  CompletionEvent,
  CompletionMessage,
  CompletionRequest,
} from '@tarn-forge/kimi-client'
import type { ChatApprovalRequest, ChatTurnEvent } from './channels'
import type { ChatTools } from './chat-tools'

export interface Turn {
  tools: ChatTools
  signal: AbortSignal
  stream(
    request: Pick<CompletionRequest, 'messages' | 'systemPrompt' | 'tools' | 'signal'>,
    onEvent: (event: CompletionEvent) => void,
  ): Promise<void>
  isAutoMode(): boolean
  approve(request: Omit<ChatApprovalRequest, 'approvalId' | 'requestId'>): Promise<boolean>
  emit(event: ChatTurnEvent): void
}

const MAX_TOOL_ROUNDS = 8
export const CANCELLED = 'the request was cancelled'

/**
 * Alternates between completions and their tool calls until the model has replied. Appends everything to `messages`,
 * also when it fails. Returns the last finish reason, which is "tool_calls" if the model wanted to go on.
 */
export async function runTurn(turn: Turn, messages: CompletionMessage[]): Promise<string | null> {
  const aborted = whenAborted(turn.signal)
  let finishReason: string | null = null
  for (let round = 0; round < MAX_TOOL_ROUNDS; round++) {
    const { text, reasoning, toolCalls, ...completion } = await complete(turn, messages)
    finishReason = completion.finishReason ?? finishReason
    if (toolCalls.length === 0) {
      messages.push({ role: 'assistant', content: text })
      return finishReason
    }
    messages.push({ role: 'assistant', content: text || null, reasoning, toolCalls })
    for (const call of toolCalls)
      messages.push({ role: 'tool', toolCallId: call.id, content: await runTool(turn, call, aborted) })
    if (turn.signal.aborted) throw new Error(CANCELLED)
  }
  const detail = `stopped after ${MAX_TOOL_ROUNDS} tool rounds — ask the model to continue`
  turn.emit({ type: 'tool', name: '', status: 'error', detail })
  return finishReason
}

interface Completion {
  text: string
  reasoning: string
  toolCalls: ChatToolCall[]
  finishReason: string | null
}

async function complete(
  { tools, signal, stream, emit }: Turn,
  messages: CompletionMessage[],
): Promise<Completion> {
  const completion: Completion = { text: '', reasoning: '', toolCalls: [], finishReason: null }
  const request = { messages, signal, systemPrompt: tools.systemPrompt, tools: tools.definitions }
  await stream(request, (event) => {
    if (event.type === 'reasoning') completion.reasoning += event.text
    else if (event.type === 'toolCall') completion.toolCalls.push(event.call)
    else if (event.type === 'done') completion.finishReason = event.finishReason
    else {
      completion.text += event.text
      emit(event)
    }
  }).catch((error: unknown) => {
    messages.push({ role: 'assistant', content: completion.text })
    throw error
  })
  return completion
}

/** Returns the text of the tool message. */
async function runTool(
  turn: Turn,
  call: ChatToolCall,
  aborted: Promise<ToolDispatchResult>,
): Promise<string> {
  const event = { type: 'tool', name: call.name, toolCallId: call.id } as const
  turn.emit({ ...event, status: 'start' })
  // The turn doesn't wait for a tool that takes long to stop, such as the compiler.
  const outcome = await Promise.race([dispatchIfAllowed(turn, call), aborted])
  turn.emit(outcome.ok ? { ...event, status: 'ok' } : { ...event, status: 'error', detail: outcome.error })
  return outcome.ok ? outcome.result : `ERROR: ${outcome.error}`
}

async function dispatchIfAllowed(turn: Turn, call: ChatToolCall): Promise<ToolDispatchResult> {
  const mutation = await turn.tools.prepareMutation(call)
  if (!mutation) return turn.tools.dispatch(call)
  const { action, hasUnsavedEdits, isDiff, preview, run } = mutation
  const declined = {
    ok: false,
    error: `"${action}" was declined by the user — no changes were made`,
  } as const
  if (turn.signal.aborted) return declined
  if (turn.isAutoMode()) {
    const detail = `${action} — auto-approved`
    turn.emit({ type: 'tool', name: '', status: 'ok', detail, autoApproved: call.name })
    return run(false)
  }
  const isApproved = await turn.approve({ action, hasUnsavedEdits, isDiff, preview: preview() })
  return isApproved && !turn.signal.aborted ? run(hasUnsavedEdits) : declined
}

function whenAborted(signal: AbortSignal): Promise<ToolDispatchResult> {
  const cancelled = { ok: false, error: CANCELLED } as const
  return new Promise((resolve) => {
    if (signal.aborted) resolve(cancelled)
    signal.addEventListener('abort', () => resolve(cancelled), { once: true })
  })
}
