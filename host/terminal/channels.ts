import type { IpcResult } from '@tarn-forge/common/ipc-result'

/** A shell that the user can start. */
export interface TerminalProfile {
  id: 'pwsh' | 'powershell' | 'cmd' | 'kimi-cli'
  label: string
  program: string
  args: string[]
}

export interface TerminalCreateRequest {
  /** The first profile is used when this one isn't available. */
  profileId?: string
  /** Defaults to the metadata root. */
  cwd?: string
}

export interface TerminalRootNotice {
  root: string
  /** The number of live sessions. */
  sessions: number
  message: string
}

export interface TerminalRequests {
  'term:profiles': () => TerminalProfile[]
  'term:create': (request?: TerminalCreateRequest) => IpcResult<{ sessionId: string }, 'no-pty'>
  'term:write': (sessionId: string, data: string) => IpcResult
  'term:resize': (sessionId: string, columns: number, rows: number) => IpcResult
  'term:dispose': (sessionId: string) => IpcResult
}

export interface TerminalSends {
  /** Flow control: the page has processed one more "term:data" push of the session. */
  'term:acknowledge': (sessionId: string) => void
}

export interface TerminalPushes {
  'term:data': (sessionId: string, data: string) => void
  'term:exit': (sessionId: string, exitCode: number) => void
  'term:root-notice': (notice: TerminalRootNotice) => void
}
