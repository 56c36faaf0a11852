import { once } from 'node:events'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { LogFile } from '../log/log-file'
import type { LroOutcome } from './channels'
import type { LroPatch, LroRegistry } from './lro-registry'

/** What a service holds while its operation runs. */
export interface LroHandle {
  readonly opId: string
  /** Aborted by the first cancel. Pass it to every process, request and wait of the operation. */
  readonly signal: AbortSignal
  /** True from the first cancel on. */
  readonly cancelled: boolean
}

interface LongRunningOperationOptions {
  /** The log channel of its records, for example "compile". */
  channel: string
  /** The name of the work, for example "build". */
  kind: string
  log: Pick<LogFile, 'record' | 'newOpId'>
  /** Null keeps the operation out of the task center. */
  registry: LroRegistry | null
  /** Whether the user is asked before quitting ends it. */
  asksBeforeQuit?: boolean
  /** Runs on every cancel, before the signal is aborted. */
  onCancel?: () => void
  /**
   * For work that ends only after its current step: runs when a cancelled operation is cancelled again, and must stop
   * that step. The task center offers the second cancel.
   */
  onCancelAgain?: () => void
}

const LEVELS = { succeeded: 'info', cancelled: 'warn', failed: 'error', unavailable: 'error' } as const

/**
 * An operation that a service runs one at a time, such as a build or a chat request. It manages the lock, the
 * cancel signal, the log records and the task center's entry; the service does the work.
 *
 *     const begun = operation.begin(model)
 *     if (!begun.ok) return refuse('a build is already running')
 *     … work that watches begun.handle.signal …
 *     operation.finish(begun.handle, 'succeeded', '3 models')
 *
 * Every operation that began must be finished, even a cancelled one: until then no other can begin.
 */
export function createLongRunningOperation(options: LongRunningOperationOptions) {
  const { channel, kind, registry, onCancel, onCancelAgain } = options
  let active: ActiveOperation | null = null

  function log(level: 'info' | 'warn' | 'error', msg: string, opId?: string) {
    options.log.record({ level, channel, msg, opId })
  }

  function cancel(reason?: string): boolean {
    if (!active) return false
    if (active.cancelled && onCancelAgain) {
      attempt(onCancelAgain)
      registry?.noteUpdate(active.opId, { canCancelAgain: false })
      return true
    }
    active.cancelled = true
    log('warn', `${kind} cancelled${reason ? `: ${reason}` : ''}`, active.opId)
    const { opId, controller } = active
    attempt(() => onCancel?.())
    controller.abort()
    registry?.noteUpdate(opId, { cancelRequested: true, ...(onCancelAgain && { canCancelAgain: true }) })
    return true
  }

  /** Returns false for a handle whose operation has ended. */
  function update({ opId }: LroHandle, patch: Pick<LroPatch, 'label' | 'progress'>): boolean {
    if (active?.opId !== opId) return false
    registry?.noteUpdate(opId, patch)
    return true
  }

  return {
    get busy() {
      return active !== null
    },
    get activeOpId() {
      return active?.opId ?? null
    },

    /** Takes the lock synchronously, so that a cancel right afterwards finds the operation. */
    begin(
      detail?: string,
      {
        label = detail ?? null,
        progress = null,
        cancellable = true,
        asksBeforeQuit = options.asksBeforeQuit,
      }: BeginOptions = {},
    ): { ok: true; handle: LroHandle } | { ok: false; reason: 'busy'; activeOpId: string } {
      if (active) return { ok: false, reason: 'busy', activeOpId: active.opId }
      let end = () => {}
      const ended = new Promise<void>((resolve) => {
        end = resolve
      })
      const operation: ActiveOperation = {
        opId: options.log.newOpId(),
        controller: new AbortController(),
        cancelled: false,
        ended,
        end,
      }
      active = operation
      const { opId, controller } = operation
      log('info', `${kind} started${detail ? `: ${detail}` : ''}`, opId)
      registry?.track({ opId, kind, channel, label, progress, cancellable, asksBeforeQuit, cancel })
      return {
        ok: true,
        handle: {
          opId,
          signal: controller.signal,
          get cancelled() {
            return operation.cancelled
          },
        },
      }
    },
    update,
    /** Returns a listener for `useCompiledOutput`: the task center shows the reason for a wait, and `print` receives it. */
    onWait: (handle: LroHandle, print: (reason: string) => void) => (reason: string | null) => {
      update(handle, { progress: reason })
      if (reason) print(reason)
    },
    /** Asks the work to stop; returns false when none is running. */
    cancel,
    /**
     * Resolves when no operation is running, so that other work can begin one instead of being refused, or when the
     * signal is aborted. `print` receives the reason for a wait.
     */
    async whenIdle(signal: AbortSignal, print: (reason: string) => void): Promise<void> {
      if (active) print(`waiting for the running ${kind} to end`)
      const aborted = once(signal, 'abort')
      while (active && !signal.aborted) await Promise.race([aborted, active.ended])
    },
    /** Releases the lock. Does nothing for a handle whose operation has ended. */
    finish({ opId }: LroHandle, outcome: LroOutcome, summary: string): void {
      if (active?.opId !== opId) return
      log(LEVELS[outcome], `${kind} ${outcome}${summary && `: ${summary}`}`, opId)
      registry?.noteFinished(opId, outcome, summary)
      active.end()
      active = null
    },
    log,
  }
}

interface ActiveOperation {
  opId: string
  controller: AbortController
  cancelled: boolean
  ended: Promise<void>
  end(): void
}

interface BeginOptions {
  /** The label in the task center; defaults to the detail. */
  label?: string | null
  /** A text, a fraction from 0 to 1, or a record with label, percentage, stage or tier. */
  progress?: unknown
  cancellable?: boolean
  /** Replaces that of all operations: a part of another operation needs no question of its own. */
  asksBeforeQuit?: boolean
}

function attempt(action: () => void) {
  try {
    action()
  } catch (error) {
    reportUnexpected(error)
  }
}
