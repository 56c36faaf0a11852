/*
 * Takes a window's messages through one chat turn and turns whatever happens into events for the
 * window and a result for the caller. A turn claims the shared operation, loads the tools, lets
 * `runTurn` work on the expanded conversation and collects the reply from the events that pass
 * through `emit`. `sender` and `saveReply` belong to the running turn and are shared by all
 * windows, which works only because the operation admits one turn at a time. The conversation gets
 * the visible messages, while the tool memory also gets the exchange with the model.
 */
import { type ErrorResult, messageOf } from '@tarn-forge/common/ipc-result'
import { KimiApiError, type listModels, type streamChatCompletion } from '@tarn-forge/kimi-client'
import type { HostContext } from '../host-context'
import { createLongRunningOperation } from '../operations/long-running-operation'
import type { ShellWindow } from '../shell/desktop-shell'
import type { ApprovalGate } from './approval-gate'
import type {
  ChatFailure,
  ChatMessage,
  ChatReplyEvent,
  ChatSendResult,
  ChatState,
  ChatTurnEvent,
} from './channels'
import { API_KEY_VARIABLE, type ChatSettings } from './chat-settings'
import type { ChatTools } from './chat-tools'
import { runTurn } from './chat-turn'
import type { KnownFiles } from './known-files'
import type { SessionRouter } from './session-router'
import { isMessageList } from './session-store'

interface ChatServiceDeps extends Pick<HostContext, 'log' | 'operations'> {
  settings: Pick<ChatSettings, 'apiKey' | 'read'>
  gate: ApprovalGate
  stream: typeof streamChatCompletion
  listModels: typeof listModels
  /** `attachedUris` are those of the conversation's attachments, oldest first. */
  loadTools(knownFiles: KnownFiles, attachedUris: string[], signal: AbortSignal): Promise<ChatTools>
  conversationOf: SessionRouter['conversationOf']
  /** Returns the receiver of the events of this window's next turn. */
  openStream(window: ShellWindow): (event: ChatReplyEvent) => void
}

export interface ChatService {
  getState(): ChatState
  listModels(): Promise<ErrorResult<{ models: string[] }>>
  /** Runs one turn to its end; never rejects. The turn is cancelled when the window leaves the conversation. */
  send(window: ShellWindow, messages: unknown): Promise<ChatSendResult>
  /** Cancels this window's turn. */
  cancel(window: ShellWindow): void
  /** Records the running turn with what has arrived of its reply. The rest is not recorded any more. */
  saveReply(): void
}

const NO_KEY = 'no Kimi API key configured'

/** Runs one chat request at a time for all windows, and records each exchange in the window's conversation. */
export function createChatService(deps: ChatServiceDeps): ChatService {
  const { settings, gate } = deps
  // Cancelling has to deny the pending approvals as well: the gate has no time limit, so a turn
  // that waits for an answer would not end.
  const operation = createLongRunningOperation({
    channel: 'chat',
    kind: 'chat request',
    log: deps.log,
    registry: deps.operations,
    onCancel: gate.denyAll,
  })
  let counter = 0
  /** The window whose turn is running. */
  let sender: ShellWindow | undefined
  let saveReply = () => {}

  async function send(window: ShellWindow, payload: unknown): Promise<ChatSendResult> {
    const requestId = `req-${++counter}`
    const failure = (error: string) => ({ ok: false, requestId, error }) as const
    const apiKey = settings.apiKey()
    if (!apiKey)
      return failure(
        `${NO_KEY} — set one in the AI Chat panel or via the environment variable ${API_KEY_VARIABLE}`,
      )
    if (!isMessageList(payload)) return failure('chat:send needs a list of messages')
    // Copies only the known fields, so that nothing else the page has sent gets into the record.
    const messages = payload.map(
      ({ role, content, attachedUri }): ChatMessage => ({
        role,
        content,
        ...(attachedUri !== undefined && { attachedUri }),
      }),
    )
    const attachedUris = messages.flatMap(({ attachedUri }) => attachedUri ?? [])
    const { toolMemory, left, record } = deps.conversationOf(window)
    // Nothing shared may be changed before this succeeds, since another window's turn may still be
    // using `sender` and `saveReply`.
    const begun = operation.begin(requestId, { label: 'AI chat' })
    if (!begun.ok) return failure('a chat request is already streaming')
    const { handle } = begun
    sender = window
    const onEvent = deps.openStream(window)

    let reply = ''
    let isNewRound = false
    function emit(event: ChatTurnEvent) {
      // A tool event before any text needs no separator. After "Done.", a call and then "Next",
      // the reply is "Done.", a blank line and "Next"; further tokens follow directly.
      if (event.type === 'tool') isNewRound = reply !== ''
      if (event.type === 'token') {
        // Without a blank line, a heading or a code fence after a tool call would continue the paragraph before it.
        const text = isNewRound ? `\n\n${event.text}` : event.text
        isNewRound = false
        reply += text
        onEvent({ requestId, type: 'token', text })
      } else onEvent({ requestId, ...event })
    }
    // Replaces itself before it records, so a turn is recorded once, by whichever comes first: a
    // call from outside, `end` or the `finally` block.
    saveReply = () => {
      saveReply = () => {}
      record([...messages, { role: 'assistant', content: reply }])
    }
    const exchange = toolMemory.expand(messages)
    // Marks where the earlier conversation ends. `markOutdated` replaces messages in place, so the
    // index stays right.
    const start = exchange.length

    // The window is leaving the conversation: what has arrived is recorded first, and tokens that
    // still come in are not.
    function end() {
      saveReply()
      operation.cancel()
    }
    left.addEventListener('abort', end)
    try {
      // Loading is inside the `try`, so a failure here also ends the turn with an "error" event.
      const tools = await deps.loadTools(toolMemory.knownFiles, attachedUris, handle.signal)
      await tools.markOutdated(exchange)
      const finishReason = await runTurn(
        {
          tools,
          signal: handle.signal,
          // The model and Auto mode are read at each use, so a change takes effect within a
          // running turn; the key stays the one read at the start.
          stream: (request, onEvent) =>
            deps.stream({ ...request, apiKey, model: settings.read().model }, onEvent),
          isAutoMode: () => settings.read().autoApprove,
          // An approval that fails counts as declined.
          approve: (request, outdated) =>
            gate.approveTool({ requestId, ...request }, outdated).catch(() => false),
          emit,
        },
        exchange,
      )
      emit({ type: 'done', finishReason })
      operation.finish(handle, 'succeeded', '')
      return { ok: true, requestId }
    } catch (error) {
      // After the window has left, the error is only a consequence of the cancellation, so the
      // reason for leaving is reported.
      const reason = failureOf(left.aborted ? left.reason : error)
      const { message } = reason
      emit({ type: 'error', ...reason })
      operation.finish(handle, handle.cancelled ? 'cancelled' : 'failed', message)
      return failure(message)
    } finally {
      // There must be no `await` between `finish` and the end of this block: another turn could
      // begin, and its `sender`, `saveReply` and approvals would be hit by this cleanup.
      left.removeEventListener('abort', end)
      sender = undefined
      saveReply()
      toolMemory.record({ sent: messages, reply, messages: exchange, start })
      gate.denyAll()
    }
  }

  return {
    getState: () => ({ ...settings.read(), streaming: operation.busy }),
    async listModels() {
      const apiKey = settings.apiKey()
      if (!apiKey) return { ok: false, error: NO_KEY }
      try {
        return { ok: true, models: await deps.listModels({ apiKey }) }
      } catch (error) {
        return { ok: false, error: failureOf(error).message }
      }
    },
    send,
    cancel(window) {
      // Another window's request must not end a turn that it didn't start.
      if (window === sender) operation.cancel()
    },
    // Looks the variable up at each call; passing the function itself would hand out the empty one
    // from the start.
    saveReply: () => saveReply(),
  }
}

/**
 * Only errors of the chat service say whether a retry may help. A status of null adds no HTTP
 * code, and a wait of 0 seconds is left out.
 */
function failureOf(error: unknown): ChatFailure {
  if (!(error instanceof KimiApiError)) return { message: messageOf(error) }
  const { message, status, retryable, retryAfterSeconds } = error
  return {
    message: status === null ? message : `${message} (HTTP ${status})`,
    retryable,
    ...(retryAfterSeconds && { retryAfterSeconds }),
  }
}
