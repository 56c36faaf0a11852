import { expect, test } from 'vitest'
import { testPage } from '../testing/test-page'

test("a request fails with the message and code of its handler's error, or because it has no handler", async () => {
  const { router, request } = testPage()
  router.handle('aot:readFile', () => {
    throw Object.assign(new Error('invalid path'), { code: 'EINVAL' })
  })
  await expect(request('aot:readFile', '..')).rejects.toMatchObject({
    message: 'invalid path',
    code: 'EINVAL',
  })
  await expect(request('designer:open', {})).rejects.toThrow('"designer:open" has no handler')
})
