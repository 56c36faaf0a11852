import { existsSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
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
  await expect(remove(folder, { timeoutMs: 0 })).rejects.toThrow('EBUSY')
  expect(readdirSync(folder)).toEqual(['held'])
  await remove(folder)
  expect(existsSync(folder)).toBe(false)
  expect(readdirSync(join(root, 'other'))).toEqual(['kept'])
  await remove(folder)
})

test('a leftover that stays in use is reported and not thrown', () => {
  const file = join(tempFolder({ held: '' }), 'held')
  holdOpen(/held$/)
  const report = vi.fn()
  removeLeftoverSync(file, report)
  expect(report).toHaveBeenCalledOnce()
})
