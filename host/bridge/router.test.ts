import { expect, test } from 'vitest'
import { testPage } from '../testing/test-page'

test('a call whose handler throws, or that has none, fails with the reason', async () => {
  const { router, request } = testPage()
  router.handle('aot:readFile', () => {
    throw new Error('invalid path')
  })
  await expect(request('aot:readFile', '..')).rejects.toThrow('invalid path')
  await expect(request('designer:open', {})).rejects.toThrow('nothing answers "designer:open" yet')
  expect(await request('deployLedger:reveal')).toEqual({ ok: false, reason: 'no deployment ledger yet' })
})
