import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { tempRepo } from '../testing/git-repo'
import { waitForGit } from './wait-for-git'

test('a save waits until git has changed the files, but only once for an abandoned lock', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const repo = tempRepo({ 'folder/a': 'a' })
  const lock = '.git/index.lock'
  const path = join(repo.root, 'folder/a')
  const onDone = vi.fn()

  repo.write({ [lock]: '' })
  void waitForGit(path).then(onDone)
  await vi.advanceTimersByTimeAsync(1000)
  expect(onDone).not.toHaveBeenCalled()
  removePathSync(join(repo.root, lock))
  await vi.advanceTimersByTimeAsync(100)
  expect(onDone).toHaveBeenCalledOnce()

  repo.write({ [lock]: '' })
  void waitForGit(path).then(onDone)
  await vi.advanceTimersByTimeAsync(6000)
  expect(onDone).toHaveBeenCalledTimes(2)
  await waitForGit(path)
})
