export interface ChatToolCall {
  id: string
  name: string
  /** JSON text, exactly as received. It may be invalid. */
  arguments: string
}

export interface CompletionMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string | null
  toolCalls?: ChatToolCall[]
  /** The model's reasoning, which the service requires back together with `toolCalls`. */
  reasoning?: string
  toolCallId?: string
}

export interface Connection {
  apiKey: string
  /** Must be https, or http on the loopback address. Defaults to the public service. */
  baseUrl?: string
  signal?: AbortSignal
  /** How long the service may send nothing. */
  silenceTimeoutMs?: number
  /** The first wait after a rate limit; each further one doubles. */
  retryDelayMs?: number
}

export interface CompletionRequest extends Connection {
  messages: CompletionMessage[]
  model?: string
  /** Precedes the messages. */
  systemPrompt?: string
  tools?: { name: string; description: string; parameters: object }[]
}

/** Tool calls are reported only once the stream is complete, followed by "done". */
export type CompletionEvent =
  | { type: 'token'; text: string }
  | { type: 'reasoning'; text: string }
  | { type: 'toolCall'; call: ChatToolCall }
  | { type: 'done'; finishReason: string | null }
