/*
 * Holds the running operations by id and a capped history of what has ended, fed by host pushes,
 * the host's list and toasts. A finished push moves an operation from the map to the history,
 * while the list only fills in what no push has told yet. Changes are announced without data, and
 * subscribers read `model` again.
 */
import { createEmitter } from '@tarn-forge/common/emitter'
import type { LroChange, LroOutcome, LroSnapshot } from '../../host/operations/channels'
import type { ToastKind } from '../toast/toast'
import { progressText } from './progress-text'

export type TaskSeverity = 'info' | 'success' | 'warning' | 'error'

export interface TaskLiveRow
  extends Pick<LroSnapshot, 'opId' | 'cancellable' | 'cancelRequested' | 'canCancelAgain'> {
  label: string
  progress: string | null
}

export interface TaskHistoryEntry {
  /**
   * The prefixes `op:` and `toast-` keep the two kinds of entry from colliding.
   */
  id: string
  /** Null for a toast. */
  opId: string | null
  severity: TaskSeverity
  text: string
  /** ISO-8601. */
  at: string
}

interface TaskCenterModel {
  live: TaskLiveRow[]
  /** Newest first. */
  history: readonly TaskHistoryEntry[]
}

export type TaskStore = ReturnType<typeof createTaskStore>

/**
 * Toasts and operations count together.
 */
const TASK_HISTORY_CAP = 50

/** The running operations, and one history of finished operations and toasts. */
export function createTaskStore() {
  const live = new Map<string, LroSnapshot>()
  const changed = createEmitter<[]>()
  let history: TaskHistoryEntry[] = []
  let toastCount = 0

  // Puts the entry in front and drops the oldest beyond the cap. A new array is made each time,
  // because the view compares references; a known id leaves the array as it is.
  function record(entry: TaskHistoryEntry) {
    // A finished operation can arrive both as a push and in the list.
    if (!history.some(({ id }) => id === entry.id)) history = [entry, ...history].slice(0, TASK_HISTORY_CAP)
  }

  return {
    subscribe: changed.on,
    model: (): TaskCenterModel => ({ live: Array.from(live.values(), liveRowFromOp), history }),
    applyChange({ type, op }: LroChange) {
      if (type === 'finished') {
        live.delete(op.opId)
        record(historyEntryFromOp(op))
      } else {
        // Fields missing from the push keep their earlier values, and a known id keeps its place
        // in the map, so rows don't change order.
        live.set(op.opId, { ...live.get(op.opId), ...op })
      }
      changed.emit()
    },
    /** `operations` lists the finished ones newest first. */
    applySnapshot(operations: LroSnapshot[]) {
      // A push that arrived before the response is newer.
      const isKnown = ({ opId }: LroSnapshot) =>
        live.has(opId) || history.some((entry) => entry.opId === opId)
      for (const op of operations) if (op.state === 'running' && !isKnown(op)) live.set(op.opId, op)
      // `record` adds in front, so the list is walked from the oldest: for newer, older it records
      // older first and newer ends on top.
      for (const op of operations.toReversed()) if (op.state !== 'running') record(historyEntryFromOp(op))
      changed.emit()
    },
    recordToast(kind: ToastKind, text: string) {
      if (text === '') return
      record({ id: `toast-${++toastCount}`, opId: null, severity: kind, text, at: new Date().toISOString() })
      changed.emit()
    },
    clearHistory() {
      history = []
      changed.emit()
    },
  }
}

function liveRowFromOp({
  opId,
  kind,
  label,
  progress,
  cancellable,
  cancelRequested,
  canCancelAgain,
}: LroSnapshot): TaskLiveRow {
  return {
    opId,
    label: label || kind,
    progress: progressText(progress),
    cancellable,
    cancelRequested,
    canCancelAgain,
  }
}

/**
 * A blank summary counts as none. Fleet, cancelled without a summary, reads "Fleet — cancelled"; a
 * failure without one shows just the label.
 */
function historyEntryFromOp(op: LroSnapshot): TaskHistoryEntry {
  return {
    id: `op:${op.opId}`,
    opId: op.opId,
    severity: severityForOutcome(op.outcome),
    text: [op.label || op.kind, op.summary?.trim() || (op.outcome === 'cancelled' && 'cancelled')]
      .filter(Boolean)
      .join(' — '),
    at: op.finishedAt ?? op.startedAt,
  }
}

/**
 * Other outcomes, null included, count as errors.
 */
function severityForOutcome(outcome: LroOutcome | null): TaskSeverity {
  if (outcome === 'succeeded') return 'success'
  return outcome === 'cancelled' ? 'warning' : 'error'
}
