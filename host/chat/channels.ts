import type { ErrorResult } from '@tarn-forge/common/ipc-result'

/** A message of a conversation, as the page sends it and a session file stores it. */
export interface ChatMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string | null
  /** The URI of the file that a prompt has attached. The model doesn't get it. */
  attachedUri?: string
}

export interface ChatState {
  /** Whether an API key is available. The key itself never leaves the host. */
  configured: boolean
  keySource: 'env' | 'settings' | null
  /** Whether a saved key is kept only until the application exits, for lack of a protected store. */
  keyLastsForRunOnly: boolean
  model: string
  /** Whether a request is running, in any window. */
  streaming: boolean
  autoApprove: boolean
  autoNoticeShown: boolean
}

export interface ChatToolEvent {
  type: 'tool'
  /** Empty for a notice. */
  name: string
  status: 'start' | 'ok' | 'error'
  /** Absent on notices. The same id can occur again in a later round. */
  toolCallId?: string
  /** The error of a failed call, or the text of a notice. */
  detail?: string
  /** On the notice of a call that Auto mode approved: the tool's name. */
  autoApproved?: string
  /** Whether the call has changed a file, or was declined by the user. */
  change?: 'made' | 'declined'
}

export interface ChatFailure {
  message: string
  /** Whether sending the same conversation again may succeed. */
  retryable?: boolean
  /** How long the chat service asks to wait before that. */
  retryAfterSeconds?: number
}

export type ChatTurnEvent =
  | { type: 'token'; text: string }
  | ChatToolEvent
  | { type: 'done'; finishReason: string | null }
  | ({ type: 'error' } & ChatFailure)

/** Every turn ends with exactly one "done" or "error" event. */
export type ChatReplyEvent = ChatTurnEvent & { requestId: string }

export type ChatStreamEvent =
  | (ChatReplyEvent & {
      /** Set if the reply belongs to the conversation of another window. */
      isOtherWindow?: true
    })
  /** The conversation that the window shows was deleted. */
  | { type: 'deleted' }

export interface ChatApprovalRequest {
  approvalId: string
  requestId: string | null
  /** What the call does, such as "Compile Fleet". */
  action: string
  /** The changed lines of a file if `isDiff` is set, and otherwise the call's arguments. */
  preview: string
  isDiff: boolean
  /** What the user should know before approving. */
  warning?: string
  /** The approval that this one replaces, because what it showed has changed. */
  replaces?: string
}

export interface ChatSessionMeta {
  id: string
  title: string
  createdAt: string
  updatedAt: string
}

export interface ChatSession extends ChatSessionMeta {
  messages: ChatMessage[]
}

/** Where sessions are saved at the moment. */
export interface ChatSessionScope {
  dir: string
  /** "Global", or the name of the active project. */
  label: string
  project: boolean
}

export type ChatSendResult = ErrorResult & { requestId: string }

export interface ChatRequests {
  'chat:state': () => ChatState
  'chat:sessionScope': () => ChatSessionScope
  'chat:setApiKey': (key: string | null) => ChatState
  'chat:setModel': (model: string | null) => ChatState
  'chat:listModels': () => ErrorResult<{ models: string[] }>
  /** Responds when the turn has ended. */
  'chat:send': (messages: ChatMessage[]) => ChatSendResult
  /** Ends the reply of this window. */
  'chat:cancel': () => void
  /** The approval that a window can still answer if it opened after the question. */
  'chat:pendingApproval': () => ChatApprovalRequest | null
  /** Returns false if the approval is no longer pending. */
  'chat:approve': (approvalId: string, approved: boolean) => boolean
  'chat:setAutoApprove': (enabled: boolean) => ChatState
  'chat:listSessions': () => ChatSessionMeta[]
  /** Like "chat:newSession", it ends the window's reply and declines its approval. The reply so far is saved. */
  'chat:loadSession': (id: string) => ErrorResult<{ session: ChatSession }>
  'chat:newSession': () => void
  'chat:renameSession': (id: string, title: string) => ErrorResult
  /** The windows that show it are emptied, and their replies end. */
  'chat:deleteSession': (id: string) => ErrorResult
}

export interface ChatPushes {
  'chat:stream': (event: ChatStreamEvent) => void
  'chat:approval': (request: ChatApprovalRequest) => void
  /** The user has answered an approval, in any window. */
  'chat:approvalAnswered': (approvalId: string, approved: boolean) => void
}
