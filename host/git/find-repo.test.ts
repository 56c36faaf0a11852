import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempRepo } from '../testing/git-repo'
import { findRepo } from './find-repo'

const disk = vi.hoisted(() => ({ delayMs: 0, requests: 0 }))
vi.mock('node:fs/promises', async (importActual) => {
  const actual = await importActual<typeof import('node:fs/promises')>()
  return {
    ...actual,
    async stat(path: string) {
      disk.requests++
      await new Promise((resolve) => setTimeout(resolve, disk.delayMs))
      return actual.stat(path)
    },
  }
})

test('a drive that has become slow delays no request, and is asked only once for all', async () => {
  const { root } = tempRepo({ 'folder/a': 'a' })
  const folders = [join(root, 'folder'), tempFolder()]
  expect(await Promise.all(folders.map(findRepo))).toEqual([root, null])

  Object.assign(disk, { delayMs: 2000, requests: 0 })
  onTestFinished(() => void (disk.delayMs = 0))
  const startedAt = Date.now()
  for (let count = 0; count < 2; count++)
    expect(await Promise.all([...folders, ...folders].map(findRepo))).toEqual([root, null, root, null])
  expect(Date.now() - startedAt).toBeLessThan(disk.delayMs)
  expect(disk.requests).toBe(folders.length)
})
