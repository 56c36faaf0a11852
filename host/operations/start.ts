/*
 * Connects the operations registry to the pages: they request the list or a cancel, and every
 * registry change is broadcast to them.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { isNonEmptyString } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import { askBeforeQuit } from './ask-before-quit'

/** Lets the task center list, watch and cancel long-running operations. */
export function startOperationsService(host: HostContext): void {
  const { router, operations, selfTest } = host
  // Without the guard, a self-test can quit while operations run.
  if (!selfTest) askBeforeQuit(host)
  router.handle('lro:list', () => operations.list())
  router.handle('lro:cancel', (_from, opId) => {
    if (!isNonEmptyString(opId)) return refuse('lro:cancel expects an opId string')
    if (operations.cancel(opId, 'cancelled from the task center')) return { ok: true }
    // Also the answer for an operation that has already finished.
    return refuse(`no cancellable operation ${opId}`)
  })
  operations.subscribe((change) => router.broadcast('lro:changed', change))
}
