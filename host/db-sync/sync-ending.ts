import type { LroOutcome } from '../operations/channels'
import { SYNC_CANCELLED } from './sync-command'
import type { SyncResult } from './sync-types'

/** How a sync ended: the outcome and summary of its operation, and the result for the caller. */
export interface SyncEnding {
  outcome: LroOutcome
  summary: string
  result: SyncResult
}

export const CANCELLED_BEFORE_START: SyncEnding = {
  outcome: 'cancelled',
  summary: 'cancelled before the sync process started',
  result: { ok: false, reason: SYNC_CANCELLED },
}

export function unsuccessful(outcome: Exclude<LroOutcome, 'succeeded'>, reason: string): SyncEnding {
  return { outcome, summary: reason, result: { ok: false, reason } }
}

export function refused(reason: string): SyncEnding {
  return unsuccessful('unavailable', reason)
}
