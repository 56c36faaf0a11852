import { splitAttachedPrompt } from '@tarn-forge/common/chat-attachment'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ChatFailure, ChatMessage, ChatReplyEvent } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { type ActivityLine, startActivity } from './activity-line'
import { type AssistantBubble, createAssistantBubble, createErrorBubble, createUserBubble } from './bubbles'
import { orRefusal } from './chat-request'
import type { AttachedFile, ChatComposerTurn } from './composer'
import type { MessageList } from './message-list'

export interface SentPrompt {
  text: string
  bubble: HTMLElement
}

interface ConversationOptions {
  list: MessageList
  isConfigured(): boolean
  describeFile(uri: string): Promise<AttachedFile>
  setStatus(text: string): void
  onStreamingChanged(streaming: boolean): void
  /** Called when a request ends, in any window. A trace still accepts notices. */
  onRequestEnding(): void
  /** Called when the host refused a turn before it began. */
  onRefused(): void
  focusComposer(): void
}

interface Turn {
  cancelRequested: boolean
  /** Whether it was refused because another window's request is running. Send shows Stop until that ends. */
  isWaiting: boolean
}

/** The messages of this window's chat and the turn in flight. */
export function createConversation({ list, setStatus, ...options }: ConversationOptions) {
  let messages: ChatMessage[] = []
  let prompts: SentPrompt[] = []
  let attachments: { tag: HTMLElement; message: string; uri: string }[] = []
  const latestFiles = createLatest()
  /** Set while Send shows Stop. It outlives `reply` when the chat is replaced during a turn. */
  let turn: Turn | undefined
  let reply: { bubble: AssistantBubble; activity: ActivityLine } | undefined
  /** Whether another window's request is running. The host then refuses those of this window. */
  let isOtherRunning = false

  return {
    prompts: () => prompts,
    sendTurn,
    handleStreamEvent,
    showErrorBubble,
    followOtherWindow,
    stop() {
      if (!turn) return
      if (turn.isWaiting) return endTurn()
      turn.cancelRequested = true
      setStatus('cancelling…')
      void bridge.chat.cancel()
    },
    updateAttachedFiles,
    /** Adds the notice to the trace of the running turn, or else to the list. */
    addNotice(text: string) {
      if (reply) reply.activity.addNotice(text)
      else list.addNotice(text)
    },
    /** Replaces the chat. The host ends a reply in flight, and what still arrives of it isn't shown. */
    replace(saved: ChatMessage[]) {
      reply = undefined
      messages = []
      prompts = []
      attachments = []
      list.clear()
      list.add(...saved.flatMap(restoreMessage))
      list.scrollToBottom()
      updateAttachedFiles()
    },
  }

  function restoreMessage({ role, content, attachedUri }: ChatMessage) {
    if (typeof content !== 'string') return []
    if (role === 'user') {
      const { prompt } = splitAttachedPrompt(content)
      return [recordPrompt({ bubbleText: prompt, historyText: content, attachedUri })]
    }
    if (role !== 'assistant') return []
    const bubble = createAssistantBubble(list, content)
    messages.push({ role, content: bubble.finish() })
    return [bubble.element]
  }

  function recordPrompt({ bubbleText, historyText, attachedUri }: ChatComposerTurn) {
    const tag = h('span', {}, splitAttachedPrompt(historyText).label ?? '')
    const bubble = createUserBubble(bubbleText, tag.textContent ? tag : null)
    messages.push({ role: 'user', content: historyText, ...(attachedUri && { attachedUri }) })
    prompts.push({ text: bubbleText, bubble })
    if (attachedUri) attachments.push({ tag, message: historyText, uri: attachedUri })
    return bubble
  }

  /** Call this when other folders have been opened. */
  function updateAttachedFiles() {
    const isCurrent = latestFiles.begin()
    for (const { tag, message, uri } of attachments)
      options
        .describeFile(uri)
        .then(({ name }) => isCurrent() && (tag.textContent = splitAttachedPrompt(message, name).label))
        .catch(reportUnexpected)
  }

  /** Without a prompt, the conversation is sent again unchanged. */
  async function sendTurn(prompt?: ChatComposerTurn) {
    if (!options.isConfigured() || turn) return
    const thisTurn: Turn = { cancelRequested: false, isWaiting: false }
    turn = thisTurn
    options.onStreamingChanged(true)
    for (const retry of list.element.querySelectorAll<HTMLButtonElement>('.chat-error-retry'))
      retry.disabled = true
    if (prompt) {
      list.add(recordPrompt(prompt))
      updateAttachedFiles()
    }
    reply = { bubble: createAssistantBubble(list), activity: startActivity() }
    list.add(reply.bubble.element, reply.activity.element)
    setStatus('')
    list.scrollToBottom()

    // The response follows the request's last event, so a turn that is still open here was never started.
    const result = await orRefusal(bridge.chat.send([...messages]))
    if (result.ok || turn !== thisTurn) return
    reply?.bubble.element.remove()
    reply?.activity.element.remove()
    reply = undefined
    showErrorBubble({ message: result.error || 'send failed' })
    thisTurn.isWaiting = isOtherRunning
    if (isOtherRunning) return
    endTurn()
    options.onRefused()
  }

  function handleStreamEvent(event: ChatReplyEvent) {
    if (event.type === 'token') {
      reply?.activity.markResponding()
      reply?.bubble.append(event.text)
    } else if (event.type === 'tool') reply?.activity.recordToolEvent(event)
    else finishRequest(event)
  }

  function followOtherWindow({ type }: ChatReplyEvent) {
    isOtherRunning = type !== 'done' && type !== 'error'
    if (isOtherRunning) return
    options.onRequestEnding()
    if (turn?.isWaiting) endTurn()
  }

  function finishRequest(event: Extract<ChatReplyEvent, { type: 'done' | 'error' }>) {
    const failed = event.type === 'error'
    options.onRequestEnding()
    if (reply) {
      const content = reply.bubble.finish()
      if (content || !failed) messages.push({ role: 'assistant', content })
      else reply.bubble.element.remove()
      reply.activity.finish(failed, failed ? null : event.finishReason)
      if (failed && !turn?.cancelRequested) showErrorBubble(event)
      list.follow()
    }
    if (turn?.cancelRequested) setStatus(failed ? 'cancelled' : '')
    endTurn()
  }

  function endTurn() {
    turn = reply = undefined
    options.onStreamingChanged(false)
  }

  function showErrorBubble(failure: ChatFailure) {
    list.add(createErrorBubble(failure, retryLastTurn))
    list.follow()
  }

  function retryLastTurn() {
    // Sending disables the Retry button, which would drop the focus.
    options.focusComposer()
    void sendTurn()
  }
}
