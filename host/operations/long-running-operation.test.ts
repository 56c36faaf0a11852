/*
 * Runs operations against a real registry, with the log records and registry changes collected in
 * arrays, so that each test can compare what the log, the task center and the service see of the
 * same steps. Most tests drive the operation itself and then read the registry; the cancel test
 * also goes through the registry, which calls back into the operation.
 */
import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { beforeEach, expect, test, vi } from 'vitest'
import { createOpenContext } from '../environment/open-context'
import type { LogRecord } from '../log/log-file'
import type { LroChange } from './channels'
import { createLongRunningOperation } from './long-running-operation'
import { createLroRegistry } from './lro-registry'

/**
 * The reporter is set for the whole module, so the mock is shared by the tests and must be reset
 * before each one, or the count of the last test would include errors from earlier ones.
 */
const unexpected = vi.fn()
beforeEach(() => {
  unexpected.mockReset()
  setUnexpectedReporter(unexpected)
})

function setUp({ onCancel, historyCap }: { onCancel?: () => void; historyCap?: number } = {}) {
  const records: LogRecord[] = []
  const changes: LroChange[] = []
  // Ids count up from op-1 in each setup, and operations that share this log share the counter.
  // That is why the tests can name ids literally.
  let names = 0
  const log = { record: (record: LogRecord) => void records.push(record), newOpId: () => `op-${++names}` }
  const registry = createLroRegistry(createOpenContext({}), historyCap)
  registry.subscribe((change) => void changes.push(change))
  const operation = createLongRunningOperation({ channel: 'compile', kind: 'build', log, registry, onCancel })
  // Unwraps the handle, and throws if the lock is still held, so a test that forgot to finish an
  // operation fails here.
  function begin(detail?: string) {
    const begun = operation.begin(detail)
    if (!begun.ok) throw new Error(begun.reason)
    return begun.handle
  }
  return { operation, registry, records, changes, begin, log }
}

const messages = (records: LogRecord[]) => records.map(({ level, msg, opId }) => `${level} ${opId} ${msg}`)

test('one operation runs at a time, from begin to finish', () => {
  const { operation, registry, records, changes, begin } = setUp()
  const first = begin('Fleet')
  expect(operation.begin('Sales')).toEqual({ ok: false, reason: 'busy', activeOpId: 'op-1' })
  expect(operation.update(first, { progress: 0.5 })).toBe(true)
  operation.finish(first, 'unavailable', 'no compiler')

  const second = begin()
  // The handle of op-1 is stale while op-2 is active. Its finish must neither release the lock of
  // op-2 nor add a record or a change, which the two lists below confirm.
  operation.finish(first, 'succeeded', 'stale')
  expect(operation.update(first, { label: 'stale' })).toBe(false)
  expect(operation.activeOpId).toBe('op-2')
  operation.finish(second, 'succeeded', '1 model')
  expect(operation.busy).toBe(false)

  expect(messages(records)).toEqual([
    'info op-1 build started: Fleet',
    'error op-1 build unavailable: no compiler',
    'info op-2 build started',
    'info op-2 build succeeded: 1 model',
  ])
  expect(changes.map(({ type, op }) => [type, op.opId, op.state, op.progress])).toEqual([
    ['began', 'op-1', 'running', null],
    ['updated', 'op-1', 'running', 0.5],
    ['finished', 'op-1', 'failed', 0.5],
    ['began', 'op-2', 'running', null],
    ['finished', 'op-2', 'finished', null],
  ])
  // Finished operations come newest first, so op-1 is at index 1, behind op-2.
  expect(registry.list()[1]).toEqual({
    opId: 'op-1',
    kind: 'build',
    channel: 'compile',
    label: 'Fleet',
    state: 'failed',
    progress: 0.5,
    cancelRequested: false,
    cancellable: true,
    startedAt: expect.any(String),
    finishedAt: expect.any(String),
    outcome: 'unavailable',
    summary: 'no compiler',
  })
})

test('cancelling aborts the signal, and the operation runs until the service finishes it', () => {
  // The error is caught and reported, so the signal is aborted all the same.
  const onCancel = vi.fn(() => {
    throw new Error('the adapter is gone')
  })
  const { operation, registry, records, changes, begin } = setUp({ onCancel })
  expect(operation.cancel()).toBe(false)

  const handle = begin()
  expect(registry.cancel('op-1', 'by hand')).toBe(true)
  // Without `onCancelAgain`, a second cancel takes the same path as the first: `onCancel` runs
  // again, and another record and another update follow.
  expect(operation.cancel()).toBe(true)
  expect([handle.cancelled, handle.signal.aborted, operation.busy]).toEqual([true, true, true])
  expect(onCancel).toHaveBeenCalledTimes(2)
  expect(changes.map(({ type, op }) => [type, op.state, op.cancelRequested])).toEqual([
    ['began', 'running', false],
    ['updated', 'running', true],
    ['updated', 'running', true],
  ])

  operation.finish(handle, 'cancelled', 'stopped')
  expect(registry.cancel('op-1')).toBe(false)
  expect(messages(records)).toEqual([
    'info op-1 build started',
    'warn op-1 build cancelled: by hand',
    'warn op-1 build cancelled',
    'warn op-1 build cancelled: stopped',
  ])
})

test('the list has the running operations in start order, then the latest finished ones', () => {
  const { operation, registry, begin, log } = setUp({ historyCap: 2 })
  // With a cap of 2, the third finish pushes op-1 out of the history, leaving op-3 and op-2.
  for (let run = 1; run <= 3; run++) operation.finish(begin(), 'succeeded', `${run}`)
  begin()
  createLongRunningOperation({ channel: 'aos', kind: 'deploy', log, registry }).begin()
  // This takes the id op-6 from the shared log, but without a registry it isn't listed.
  createLongRunningOperation({ channel: 'aos', kind: 'hidden', log, registry: null }).begin()
  expect(registry.list().map(({ opId }) => opId)).toEqual(['op-4', 'op-5', 'op-3', 'op-2'])
})

test('a throwing listener affects neither the operation nor other listeners', () => {
  const { registry, changes, begin } = setUp()
  // Subscribed between the recording listener and `later`, so a call to `later` proves that the
  // emitter goes on after the error.
  registry.subscribe(() => {
    throw new Error('listener')
  })
  const later = vi.fn()
  registry.subscribe(later)
  begin()
  expect(changes).toHaveLength(1)
  expect(later).toHaveBeenCalledTimes(1)
  expect(unexpected).toHaveBeenCalledTimes(1)
})
