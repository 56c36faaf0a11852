import { createEmitter } from '@tarn-forge/common/emitter'
import type { OpenContextStore } from '../environment/open-context'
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

interface LiveOperation {
  op: LroSnapshot
  /** The name of the environment that it works in. */
  environment: string
  cancel: LroEntry['cancel']
}

export function createLroRegistry(
  { current, follow, onReplaced }: Pick<OpenContextStore, 'current' | 'follow' | 'onReplaced'>,
  historyCap = 50,
): LroRegistry {
  const changed = createEmitter<[LroChange]>()
  const live = new Map<string, LiveOperation>()
  let finished: LroSnapshot[] = []

  onReplaced((now, before) => {
    if (now.environment.name === before.environment.name) return
    for (const entry of live.values()) changed.emit({ type: 'updated', op: withEnvironment(entry) })
  })

  /** Names the environment while another one is open, which can have packages of the same names. */
  function withEnvironment({ op, environment }: LiveOperation): LroSnapshot {
    const label = op.label || op.kind
    // The label of a cloud deploy has the name already. That of a model can contain it, too.
    if (environment === follow(current).environment.name || label.endsWith(` to ${environment}`)) return op
    return { ...op, label: `${label} (${environment})` }
  }

  return {
    list: () => [...Array.from(live.values(), withEnvironment), ...finished],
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
      const started = { op, environment: current().environment.name, cancel }
      live.set(opId, started)
      changed.emit({ type: 'began', op: withEnvironment(started) })
    },
    noteUpdate(opId, patch) {
      const entry = live.get(opId)
      if (!entry) return
      entry.op = { ...entry.op, ...patch }
      changed.emit({ type: 'updated', op: withEnvironment(entry) })
    },
    noteFinished(opId, outcome, summary) {
      const entry = live.get(opId)
      if (!entry) return
      live.delete(opId)
      const finishedAt = new Date().toISOString()
      const op = { ...withEnvironment(entry), state: stateForOutcome(outcome), outcome, summary, finishedAt }
      finished = [op, ...finished].slice(0, historyCap)
      changed.emit({ type: 'finished', op })
    },
  }
}

function stateForOutcome(outcome: LroOutcome): LroState {
  if (outcome === 'succeeded') return 'finished'
  return outcome === 'cancelled' ? 'cancelled' : 'failed'
}
