import { mkdirSync, renameSync, symlinkSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { retryRename } from './retry-if-locked'
import { type DiskChange, watchTree } from './watch-tree'

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, watch: vi.fn(fs.watch) }
})

test('after lost changes, the tree is reported once it is quiet', async () => {
  const onChanged = vi.fn()
  const onReady = vi.fn()
  onTestFinished(watchTree(tempFolder(), { includes: (name) => name !== 'bin', onChanged, onReady }))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalled())
  const listener = vi.mocked(watch).mock.lastCall!.at(-1) as (event: string, name: string | null) => void
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  listener('change', null)
  for (let second = 0; second < 10; second++) {
    await vi.advanceTimersByTimeAsync(1000)
    listener('change', 'bin')
  }
  expect(onChanged).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(5000)
  expect(onChanged).toHaveBeenCalledExactlyOnceWith(undefined, true)
})

test.each([
  ['a watched root', 'repos/old'],
  ['the target of a linked package', 'aot'],
])('the watch on %s is closed while the folder around it is renamed', async (_, watched) => {
  const parent = tempFolder({ 'repos/old/Car.xml': '', 'aot/Van.xml': '' })
  const [repos, target] = [join(parent, 'repos'), join(parent, 'repos', 'old')]
  if (watched === 'aot') symlinkSync(target, join(parent, 'aot', 'Cars'), 'junction')
  const onReady = vi.fn()
  const root = join(parent, watched)
  onTestFinished(watchTree(root, { includes: () => true, onChanged: () => {}, onReady }))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(1))
  const { calls, results } = vi.mocked(watch).mock
  const close = vi.spyOn(results[calls.findLastIndex(([path]) => path === target)]!.value, 'close')

  const moved = join(parent, 'moved')
  await retryRename(repos, () => {
    expect(close).toHaveBeenCalled()
    renameSync(repos, moved)
  })
  await retryRename(moved, () => renameSync(moved, repos))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(2), 5000)
})

test('a root is watched as soon as it exists, and again after it was deleted', async () => {
  const root = join(tempFolder(), 'aot')
  const changes: DiskChange[] = []
  const onReady = vi.fn()
  const onChanged = (latest: DiskChange[] = []) => void changes.push(...latest)
  onTestFinished(watchTree(root, { includes: () => true, onChanged, onReady }))
  await new Promise((resolve) => setTimeout(resolve, 50))
  mkdirSync(root)
  await vi.waitFor(() => expect(onReady.mock.calls).toEqual([[true]]), 5000)
  removePathSync(root)
  // Windows keeps the name until the watch has ended.
  await vi.waitFor(() => mkdirSync(root))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(2))
  const path = join(root, 'Van.xml')
  writeFileSync(path, '')
  await vi.waitFor(() => expect(changes).toContainEqual({ path, kind: 'file' }))
})

test('a watch that the system ends is opened again, unless it has just begun', async () => {
  const onReady = vi.fn()
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  onTestFinished(watchTree(tempFolder(), { includes: () => true, onChanged: () => {}, onReady }))
  const fail = () => vi.mocked(watch).mock.results.at(-1)!.value.emit('error', new Error('lost'))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(1))
  vi.advanceTimersByTime(60_000)
  fail()
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(2))
  fail()
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(onReady).toHaveBeenCalledTimes(2)
})
