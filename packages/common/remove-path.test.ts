/*
 * Deletes real temporary folders while `holdOpen` makes files named "held" fail as if in use. The
 * first test runs the asynchronous and the synchronous function through the same steps, so both
 * must behave alike.
 */
import { existsSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { blockThread } from '@tarn-forge/common/block-thread'
import { removeLeftoverSync, removePath, removePathSync } from '@tarn-forge/common/remove-path'
import { holdOpen } from '@tarn-forge/testing/hold-open'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'

test.each([
  ['removePath', removePath],
  ['removePathSync', async (...args: Parameters<typeof removePathSync>) => removePathSync(...args)],
])('%s removes a folder but not what its links lead to, and waits for a file in use', async (_, remove) => {
  const root = tempFolder({ 'Köln & Co/a/b/c': '', 'Köln & Co/held': '', 'other/kept': '' })
  const folder = join(root, 'Köln & Co')
  symlinkSync(join(root, 'other'), join(folder, 'a/link'), 'junction')
  holdOpen(/held$/, 3)
  // A time-out of 0 leaves no second attempt, yet the first one must delete everything around the
  // held file before it throws.
  await expect(remove(folder, { timeoutMs: 0 })).rejects.toThrow('EBUSY')
  expect(readdirSync(folder)).toEqual(['held'])
  await remove(folder)
  expect(existsSync(folder)).toBe(false)
  expect(readdirSync(join(root, 'other'))).toEqual(['kept'])
  // The folder is already gone, which must not be an error.
  await remove(folder)
})

test('a first attempt that takes longer than the time-out is followed by another', () => {
  const folder = tempFolder({ held: '' })
  const held = /held$/
  // The first attempt blocks for 20 ms, twice the time-out. Another attempt follows only because
  // the deadline is set after the first failure.
  vi.spyOn(held, 'test').mockImplementationOnce(() => {
    blockThread(20)
    return true
  })
  holdOpen(held, 1)
  removePathSync(folder, { timeoutMs: 10 })
  expect(existsSync(folder)).toBe(false)
})

test('a leftover that stays in use is reported and not thrown', () => {
  const file = join(tempFolder({ held: '' }), 'held')
  holdOpen(/held$/)
  const report = vi.fn()
  removeLeftoverSync(file, report)
  expect(report).toHaveBeenCalledOnce()
})
