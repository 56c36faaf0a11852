export interface DebugStateSnapshot {
  phase: 'idle' | 'initializing' | 'running' | 'paused' | 'terminated'
}

export interface DebugPushes {
  'debug:state': (state: DebugStateSnapshot) => void
}
