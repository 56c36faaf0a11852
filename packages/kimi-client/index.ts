export { KimiApiError } from './api-error'
export { DEFAULT_MODEL, listModels, streamChatCompletion } from './client'
export type { ChatToolCall, CompletionEvent, CompletionMessage, CompletionRequest, Connection } from './types'
