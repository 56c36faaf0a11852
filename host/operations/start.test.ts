/*
 * Exercises the task center's requests and pushes through a test host, then the labels that the
 * registry gives when the open environment changes.
 */
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { createLongRunningOperation } from './long-running-operation'
import { startOperationsService } from './start'

test('a page lists, watches and cancels operations', async () => {
  const host = testHost()
  const { request, pushes, log, operations: registry } = host
  startOperationsService(host)
  const operation = createLongRunningOperation({ channel: 'compile', kind: 'build', log, registry })
  const begun = operation.begin('Fleet')
  const opId = operation.activeOpId

  expect(await request('lro:list')).toEqual([expect.objectContaining({ opId, label: 'Fleet' })])
  // None of these reaches the registry, so the running operation stays uncancelled until its own
  // id is sent.
  for (const bad of ['', 7, undefined])
    expect(await request('lro:cancel', bad)).toEqual({
      ok: false,
      reason: 'lro:cancel expects an opId string',
    })
  expect(await request('lro:cancel', 'op-x')).toEqual({ ok: false, reason: 'no cancellable operation op-x' })
  expect(await request('lro:cancel', opId)).toEqual({ ok: true })
  expect(begun).toMatchObject({ ok: true, handle: { cancelled: true } })
  // Exactly two pushes: cancelling only requests the end, and nothing has called `finish` yet.
  expect(pushes).toMatchObject([
    ['lro:changed', { type: 'began' }],
    ['lro:changed', { type: 'updated', op: { cancelRequested: true } }],
  ])
})

test('an operation of another environment than the open one names its own', async () => {
  const { openContext, log, operations: registry } = testHost()
  const open = (name: string) =>
    openContext.replace({ environment: { kind: 'local-onebox', name, metadataRoot: '' } })
  const operation = createLongRunningOperation({ channel: 'compile', kind: 'build', log, registry })
  const labels: unknown[] = []
  registry.subscribe(({ op }) => labels.push(op.label))
  open('A')
  const begun = operation.begin('ACore')
  open('B')
  if (begun.ok) operation.finish(begun.handle, 'succeeded', '')
  operation.begin('ACore')
  // The first is from beginning in A, the second from opening B while it runs, and the third from
  // finishing in B. The last began in B itself, so it needs no suffix.
  expect(labels).toEqual(['ACore', 'ACore (A)', 'ACore (A)', 'ACore'])
})
