import type { CompletionMessage } from '@tarn-forge/kimi-client'
import type { ChatMessage } from './channels'
import { createKnownFiles } from './known-files'

interface RecordedTurn {
  /** As the page sent them, without tool calls. */
  sent: ChatMessage[]
  reply: string
  /** The whole exchange with the model, which begins with `sent` or what `expand` made of it. */
  messages: CompletionMessage[]
  /** The number of messages before this turn. */
  start: number
}

/** Far below the context window of the service's models, which also needs room for the next turn. */
const MAX_LENGTH = 300_000

/**
 * Keeps the tool calls and results of one conversation, which the page doesn't have, so that the next prompt can build
 * on them instead of having the model look everything up again.
 */
export function createToolMemory() {
  let last: RecordedTurn | undefined

  return {
    knownFiles: createKnownFiles(),
    record(turn: RecordedTurn) {
      last = turn
    },
    /** Returns the messages with the tool calls of earlier turns, or without the oldest ones if they are too long. */
    expand(sent: ChatMessage[]): CompletionMessage[] {
      if (!last || !startsWith(sent, last.sent)) return [...sent]
      const next = sent.slice(last.sent.length)
      // The page leaves out the empty reply of a failed turn.
      const reply = next[0]?.role === 'assistant' ? next.shift()?.content : ''
      if (reply !== last.reply) return [...sent]
      const candidates = [
        [...last.messages, ...next],
        [...last.sent, ...last.messages.slice(last.start), ...next],
      ]
      return candidates.find((messages) => JSON.stringify(messages).length <= MAX_LENGTH) ?? [...sent]
    },
  }
}

export function startsWith(messages: ChatMessage[], prefix: ChatMessage[]): boolean {
  return prefix.every(
    ({ role, content }, index) => messages[index]?.role === role && messages[index].content === content,
  )
}
