import { join } from 'node:path'
import { setTimeout as realDelay } from 'node:timers/promises'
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
  const advance = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    await realDelay(20)
  }

  repo.write({ [lock]: '' })
  void waitForGit(path).then(onDone)
  for (let count = 0; count < 5; count++) await advance(100)
  expect(onDone).not.toHaveBeenCalled()
  removePathSync(join(repo.root, lock))
  while (onDone.mock.calls.length < 1) await advance(100)

  repo.write({ [lock]: '' })
  void waitForGit(path).then(onDone)
  while (onDone.mock.calls.length < 2) await advance(1000)
  await waitForGit(path)
})
