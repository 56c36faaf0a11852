import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { BuildState } from '../build/channels'
import { watchTree } from '../disk/watch-tree'
import { testHost } from '../testing/test-host'
import { followDisk } from './follow-disk'

vi.mock('../disk/watch-tree', async (original) => {
  const { watchTree } = await original<typeof import('../disk/watch-tree')>()
  return { watchTree: vi.fn(watchTree) }
})

const TIMEOUT = { timeout: 10_000 }

test('changes by other programs are indexed and reported', async () => {
  const many = Array.from({ length: 60 }, (_, index) => `aot/Many/Many/AxClass/C${index}.xml`)
  const folder = tempFolder({
    ...Object.fromEntries(many.map((path) => [path, ''])),
    'aot/Fleet/Fleet/AxClass/Car.xml': '',
    'aot/Fleet/bin/Fleet.dll': '',
    'outside/Van/AxClass/Van.xml': '',
    'project/Fleet.rnrproj': '',
  })
  const host = testHost()
  const events: unknown[][] = []
  const record = (name: string) => async (detail?: unknown) => void events.push([name, detail])
  followDisk(host, {
    getAotRoot: () => join(folder, 'aot'),
    getCurrentWorkspace: () => ({ root: join(folder, 'project') }),
    reindexChanged: record('index'),
    reindexAot: record('rescan'),
    reindexPackages: record('rescan packages'),
    onMetadataReady: () => {},
    reportFileChanges: record('report'),
    noteDeleted: record('deleted'),
    onBuildStateChanged: () => {},
    onWorkspaceChanged: () => {},
  })
  onTestFinished(host.emitWillQuit)

  const noticed = { removedAt: expect.any(Number) }
  async function expectAfter(change: () => void, ...expected: unknown[][]) {
    events.length = 0
    change()
    await vi.waitFor(() => expect(events).toEqual(expect.arrayContaining(expected)), TIMEOUT)
  }

  const car = join(folder, 'aot', 'Fleet', 'Fleet', 'AxClass', 'Car.xml')
  const van = join(folder, 'aot', 'Fleet', 'Van')
  const project = join(folder, 'project', 'Fleet.rnrproj')
  // The watches are opened in the background. A rescan then finds what has changed before.
  await vi.waitFor(() => expect(events).toEqual([['rescan', undefined]]), TIMEOUT)
  await expectAfter(
    () => writeFileSync(car, 'written by a script'),
    ['index', ['Fleet/Fleet/AxClass/Car.xml']],
  )
  await expectAfter(() => removePathSync(car), ['report', { changed: [], removed: [car], ...noticed }])
  const deleted = many.map((path) => join(folder, path))
  await expectAfter(
    () => {
      for (const path of deleted) removePathSync(path)
    },
    ['report', undefined],
    ['deleted', deleted],
  )
  await expectAfter(
    () => renameSync(join(folder, 'outside', 'Van'), van),
    ['rescan packages', ['Fleet']],
    ['report', { changed: [van], removed: [], ...noticed }],
  )
  await expectAfter(() => {
    writeFileSync(join(folder, 'aot', 'Fleet', 'bin', 'Fleet.dll'), 'compiled')
    mkdirSync(join(folder, 'aot', 'Fleet', 'XppMetadata'))
    mkdirSync(join(folder, 'project', '.git'))
    writeFileSync(project, '<Project />')
  }, ['report', { changed: [project], removed: [], ...noticed }])
  expect(events).toHaveLength(1)
})

test('a build that floods the watch leads to one rescan of its packages', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const host = testHost()
  onTestFinished(host.emitWillQuit)
  const reindexAot = vi.fn(async () => {})
  const reindexPackages = vi.fn(async () => {})
  let follow = (_state: BuildState) => {}
  followDisk(host, {
    getAotRoot: () => '/aot',
    getCurrentWorkspace: () => ({ root: null }),
    reindexChanged: async () => {},
    reindexAot,
    reindexPackages,
    onMetadataReady: () => {},
    reportFileChanges: () => {},
    noteDeleted: () => {},
    onBuildStateChanged: (listener) => (follow = listener),
    onWorkspaceChanged: () => {},
  })
  const { onChanged } = vi.mocked(watchTree).mock.lastCall![1]
  const push = (building: boolean, module: string) => follow({ building, module } as BuildState)

  push(true, 'Fleet')
  onChanged(undefined, true)
  push(true, 'Suite')
  push(false, 'Suite')
  await vi.advanceTimersByTimeAsync(2000)
  onChanged(undefined, true)
  expect(reindexPackages).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reindexPackages).toHaveBeenCalledExactlyOnceWith(['Fleet', 'Suite'])
  expect(reindexAot).not.toHaveBeenCalled()

  onChanged(undefined, true)
  expect(reindexAot).toHaveBeenCalledOnce()

  // Compiler output isn't listed, so a long list is a branch switch.
  push(true, 'Fleet')
  onChanged(undefined, false)
  expect(reindexAot).toHaveBeenCalledTimes(2)
})
