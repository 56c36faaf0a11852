import { createEmitter } from '@tarn-forge/common/emitter'
import type { LroChange, LroOutcome, LroSnapshot, LroState } from './channels'

/** Tracks the host's long-running operations: the running ones and the most recently finished. */
export interface LroRegistry {
  /** Running operations in the order they began, then finished ones, newest first. */
  list(): LroSnapshot[]
  /** Returns an unsubscribe function. */
  subscribe(listener: (change: LroChange) => void): () => void
  /** Returns false when no operation with this id is running. */
  cancel(opId: string, reason?: string): boolean

  // The following are called by `createLongRunningOperation`.
  track(entry: LroEntry): void
  noteUpdate(opId: string, patch: LroPatch): void
  noteFinished(opId: string, outcome: LroOutcome, summary: string): void
}

interface LroEntry
  extends Pick<
    LroSnapshot,
    'opId' | 'kind' | 'channel' | 'label' | 'progress' | 'cancellable' | 'asksBeforeQuit'
  > {
  cancel(reason?: string): boolean
}

/** Only the given fields change. */
export type LroPatch = Partial<Pick<LroSnapshot, 'label' | 'progress' | 'cancelRequested' | 'canCancelAgain'>>

export function createLroRegistry(historyCap = 50): LroRegistry {
  const changed = createEmitter<[LroChange]>()
  const live = new Map<string, { op: LroSnapshot; cancel: LroEntry['cancel'] }>()
  let finished: LroSnapshot[] = []

  return {
    list: () => [...Array.from(live.values(), ({ op }) => op), ...finished],
    subscribe: changed.on,
    cancel: (opId, reason) => live.get(opId)?.cancel(reason) ?? false,

    track({ cancel, ...entry }) {
      const { opId } = entry
      const op: LroSnapshot = {
        ...entry,
        state: 'running',
        cancelRequested: false,
        startedAt: new Date().toISOString(),
        finishedAt: null,
        outcome: null,
        summary: null,
      }
      live.set(opId, { op, cancel })
      changed.emit({ type: 'began', op })
    },
    noteUpdate(opId, patch) {
      const entry = live.get(opId)
      if (!entry) return
      entry.op = { ...entry.op, ...patch }
      changed.emit({ type: 'updated', op: entry.op })
    },
    noteFinished(opId, outcome, summary) {
      const entry = live.get(opId)
      if (!entry) return
      live.delete(opId)
      const finishedAt = new Date().toISOString()
      const op = { ...entry.op, state: stateForOutcome(outcome), outcome, summary, finishedAt }
      finished = [op, ...finished].slice(0, historyCap)
      changed.emit({ type: 'finished', op })
    },
  }
}

function stateForOutcome(outcome: LroOutcome): LroState {
  if (outcome === 'succeeded') return 'finished'
  return outcome === 'cancelled' ? 'cancelled' : 'failed'
}
