import type { ChatState } from '../../chat/channels'

export interface TerminalRecord {
  tabPresent: boolean
  /** The round trip cannot run on this machine. */
  skipped: boolean
  /** The shell's output reached the rendered rows. */
  echoed: boolean
  /** The reason for a skip or a failure; otherwise empty. */
  detail: string
}

export type PromptResult = 'done' | 'stream-error' | 'timeout'

export interface ChatRecord {
  /** The title of the bottom panel's active tab. */
  tabActive: string | null
  /** The header's buttons. `inside` means visible and within the chat view. */
  buttons: { label: string; inside: boolean }[]
  headerOk: boolean
  keySource: ChatState['keySource']
  autoRoundTrip: boolean
  sessionsShape: boolean
  bogusLoadRejected: boolean
  /** Null if no prompt was sent. */
  promptResult: PromptResult | null
  /** The message of an error caught in the page; otherwise empty. */
  detail: string
}

export interface TerminalChatProbes {
  terminalProbe(): TerminalRecord
  chatProbe(): ChatRecord
}
