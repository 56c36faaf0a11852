import { expect, test } from 'vitest'
import { createLogFile } from '../log/log-file'
import { tempFolder } from '../testing/temp-folder'
import { testPage } from '../testing/test-page'
import { createLongRunningOperation } from './long-running-operation'
import { createLroRegistry } from './lro-registry'
import { registerOperations } from './start'

test('a page lists, watches and cancels operations', async () => {
  const { router, request, pushes } = testPage()
  const registry = createLroRegistry()
  registerOperations({ router, operations: registry })
  const log = createLogFile(tempFolder())
  const operation = createLongRunningOperation({ channel: 'compile', kind: 'build', log, registry })
  const begun = operation.begin('Fleet')
  const opId = operation.activeOpId

  expect(await request('lro:list')).toEqual([expect.objectContaining({ opId, label: 'Fleet' })])
  for (const bad of ['', 7, undefined])
    expect(await request('lro:cancel', bad)).toEqual({
      ok: false,
      reason: 'lro:cancel expects an opId string',
    })
  expect(await request('lro:cancel', 'op-x')).toEqual({ ok: false, reason: 'no cancellable operation op-x' })
  expect(await request('lro:cancel', opId)).toEqual({ ok: true })
  expect(begun).toMatchObject({ ok: true, handle: { cancelled: true } })
  expect(pushes).toMatchObject([
    ['lro:changed', { type: 'began' }],
    ['lro:changed', { type: 'updated', op: { cancelRequested: true } }],
  ])
})
