import type { IpcResult } from '@tarn-forge/common/ipc-result'

export type LroOutcome = 'succeeded' | 'cancelled' | 'failed' | 'unavailable'
export type LroState = 'running' | 'finished' | 'cancelled' | 'failed'

/** One long-running operation as the task center shows it. Times are ISO-8601 in UTC. */
export interface LroSnapshot {
  opId: string
  kind: string
  channel: string
  label: string | null
  state: LroState
  progress: unknown
  cancelRequested: boolean
  /** A cancel has been requested, and another one stops the step that is still running. */
  canCancelAgain?: boolean
  cancellable: boolean
  /** Quitting ends it midway, so the user is asked first. */
  asksBeforeQuit?: boolean
  startedAt: string
  finishedAt: string | null
  outcome: LroOutcome | null
  summary: string | null
}

export interface LroChange {
  type: 'began' | 'updated' | 'finished'
  op: LroSnapshot
}

export interface OperationsRequests {
  /** Running operations in the order they began, then finished ones, newest first. */
  'lro:list': () => LroSnapshot[]
  'lro:cancel': (opId: string) => IpcResult
}
export interface OperationsPushes {
  'lro:changed': (change: LroChange) => void
}
