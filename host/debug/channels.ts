import type { Result } from '@tarn-forge/common/ipc-result'

export interface StoredBreakpoint {
  id: string
  /** Starts at 1. */
  line: number
  /** The line in the text from which the running program was built, if edits have moved it since. */
  programLine?: number
  enabled: boolean
  condition?: string
  hitCondition?: string
  /** Present on a logpoint. */
  logMessage?: string
}

export interface BreakpointsSnapshot {
  version: 1
  /** By file URI. Only files that have a breakpoint are listed. */
  files: Record<string, StoredBreakpoint[]>
}

export type DebugPhase = 'idle' | 'initializing' | 'running' | 'paused' | 'terminated'

export interface DebugStateSnapshot {
  phase: DebugPhase
  /** The command line of the current or last adapter. */
  adapter: string | null
  /** The thread of the last "stopped" event, while paused. */
  threadId: number | null
  /** Why the phase last changed. */
  reason: string | null
  opId: string | null
}

export interface DebugAdapterSpec {
  command: string
  args?: string[]
  cwd?: string
  env?: Record<string, string>
}

/** `body` comes from the adapter and is unchecked. */
export type DebugRequestResult = Result<{ body?: unknown }>

/** `body` comes from the adapter and is unchecked. */
export interface DebugAdapterEvent {
  event: string
  body?: unknown
}

export interface DebugRequests {
  /**
   * Null starts the adapter that the environment names. With `launches`, the host then sends the stored breakpoints
   * and starts the program; otherwise the caller does.
   */
  'debug:start': (spec: DebugAdapterSpec | null, launches?: boolean) => DebugRequestResult
  'debug:request': (command: string, args: unknown) => DebugRequestResult
  'debug:stop': () => DebugRequestResult
  'debug:state': () => { ok: true; state: DebugStateSnapshot }
  /** The URIs of the documents that have unsaved changes in any window. */
  'debug:unsaved': () => string[]
  /** Has every window save its documents. Those that need the user's consent stay unsaved. */
  'debug:save': () => true
  /** Describes what the packages with breakpoints lack since their last build; null if nothing. */
  'debug:unbuilt': () => string | null
  'breakpoints:getAll': () => Result<{ snapshot: BreakpointsSnapshot }>
  'breakpoints:replaceAll': (snapshot: BreakpointsSnapshot) => Result
}

export interface DebugPushes {
  'debug:state': (state: DebugStateSnapshot) => void
  'debug:event': (event: DebugAdapterEvent) => void
}
