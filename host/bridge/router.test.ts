/*
 * Checks that a request always settles with a useful error: what a handler throws reaches the
 * caller with its code and details, and a channel without a handler rejects instead of staying
 * pending.
 */
import { CodedError } from '@tarn-forge/common/coded-error'
import { expect, test } from 'vitest'
import { testPage } from '../testing/test-page'

test("a request fails with the message, code and details of its handler's error, or because it has no handler", async () => {
  const { router, request } = testPage()
  router.handle('aot:readFile', () => {
    throw new CodedError('invalid path', 'EINVAL', { path: '..' })
  })
  await expect(request('aot:readFile', '..')).rejects.toMatchObject({
    message: 'invalid path',
    code: 'EINVAL',
    details: { path: '..' },
  })
  await expect(request('designer:open', {})).rejects.toThrow('"designer:open" has no handler')
})
