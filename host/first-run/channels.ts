export type SetupStepId = 'compiler-toolchain' | 'ude-assets' | 'deploy-prerequisites'
export type TourStatus = 'pending' | 'done'

export interface SetupStepOutcome {
  status: 'pending' | 'done' | 'skipped' | 'failed'
  /** Why the step isn't done, and what the user can do about it. */
  note?: string
  needsElevation?: true
}

export interface SetupStepRecord extends SetupStepOutcome {
  updatedAt: string
}

export interface SetupSnapshot {
  /** True if no step is pending or failed; `degraded` is the opposite. */
  complete: boolean
  degraded: boolean
  steps: Partial<Record<SetupStepId, SetupStepRecord>>
  summary: string
}

export interface FirstRunRequests {
  'firstRun:tourStatus': () => TourStatus
  'firstRun:markTourDone': () => { ok: true }
}

export interface FirstRunPushes {
  'setup:state': (snapshot: SetupSnapshot) => void
}
