import { setTimeout as delay } from 'node:timers/promises'
import type {
  ChatToolCall,
  CompletionEvent,
  CompletionMessage,
  CompletionRequest,
} from '@tarn-forge/kimi-client'
import type { ChatApprovalRequest, ChatTurnEvent } from './channels'
import type { ChatTools, Mutation, ToolOutcome } from './chat-tools'

export interface Turn {
  tools: ChatTools
  signal: AbortSignal
  stream(
    request: Pick<CompletionRequest, 'messages' | 'systemPrompt' | 'tools' | 'signal'>,
    onEvent: (event: CompletionEvent) => void,
  ): Promise<void>
  isAutoMode(): boolean
  /** Resolves with null if `outdated` is aborted first. The next request then replaces this one. */
  approve(
    request: Omit<ChatApprovalRequest, 'approvalId' | 'requestId' | 'replaces'>,
    outdated: AbortSignal,
  ): Promise<boolean | null>
  emit(event: ChatTurnEvent): void
}

const MAX_TOOL_ROUNDS = 8
/** How often a waiting approval is compared with the files that it shows. */
const COMPARE_MS = 500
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
async function runTool(turn: Turn, call: ChatToolCall, aborted: Promise<ToolOutcome>): Promise<string> {
  const event = { type: 'tool', name: call.name, toolCallId: call.id } as const
  turn.emit({ ...event, status: 'start' })
  // The turn doesn't wait for a tool that takes long to stop, such as the compiler.
  const outcome = await Promise.race([runIfAllowed(turn, call), aborted])
  const { change } = outcome
  const failure = outcome.ok ? outcome.failure : outcome.error
  turn.emit({
    ...event,
    ...(failure === undefined ? { status: 'ok' } : { status: 'error', detail: failure }),
    ...(change && { change }),
  })
  return outcome.ok ? outcome.result : `ERROR: ${outcome.error}`
}

async function runIfAllowed(turn: Turn, call: ChatToolCall): Promise<ToolOutcome> {
  const { tools, signal } = turn
  let shown: Mutation | undefined
  for (;;) {
    const started = await tools.start(call, shown)
    if ('ok' in started) return started
    const { action, isDiff, warning, needsUser } = started
    const declined: ToolOutcome = {
      ok: false,
      error: `"${action}" was declined by the user — no changes were made`,
      change: 'declined',
    }
    if (signal.aborted) return declined
    // Once the user has been asked, only the user decides.
    if (!shown && turn.isAutoMode()) {
      if (needsUser) return { ok: false, error: needsUser }
      const detail = `${action} — auto-approved`
      turn.emit({ type: 'tool', name: '', status: 'ok', detail, autoApproved: call.name })
      return started.run()
    }
    const request = { action, isDiff, ...(warning && { warning }), preview: await started.preview() }
    // Nobody would withdraw the question any more.
    if (signal.aborted) return declined
    const answer = await askWhileCurrent(turn, request, started)
    if (answer === false || signal.aborted) return declined
    if (answer && (await started.mayRun())) return started.run()
    shown = started
  }
}

/** Resolves with null as soon as the request no longer shows what the call would change. */
async function askWhileCurrent(
  turn: Turn,
  request: Parameters<Turn['approve']>[0],
  mutation: Mutation,
): Promise<boolean | null> {
  const outdated = new AbortController()
  const answered = new AbortController()
  async function compare() {
    while (await mutation.isCurrent()) await delay(COMPARE_MS, undefined, { signal: answered.signal })
    outdated.abort()
  }
  compare().catch(() => {
    // The user has answered.
  })
  try {
    return await turn.approve(request, outdated.signal)
  } finally {
    answered.abort()
  }
}

function whenAborted(signal: AbortSignal): Promise<ToolOutcome> {
  const cancelled = { ok: false, error: CANCELLED } as const
  return new Promise((resolve) => {
    if (signal.aborted) resolve(cancelled)
    signal.addEventListener('abort', () => resolve(cancelled), { once: true })
  })
}
