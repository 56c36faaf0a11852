import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type DiskChange, watchTree } from './watch-tree'

test('a root that was deleted and created again is watched again', async () => {
  const root = join(tempFolder({ 'aot/Car.xml': '' }), 'aot')
  const changes: DiskChange[] = []
  const onReady = vi.fn()
  const onChanged = (latest: DiskChange[] = []) => void changes.push(...latest)
  onTestFinished(watchTree(root, { includes: () => true, onChanged, onReady }))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(1))
  rmSync(root, { recursive: true })
  // Windows keeps the name until the watch has ended.
  await vi.waitFor(() => mkdirSync(root))
  await vi.waitFor(() => expect(onReady).toHaveBeenCalledTimes(2))
  const path = join(root, 'Van.xml')
  writeFileSync(path, '')
  await vi.waitFor(() => expect(changes).toContainEqual({ path, kind: 'file' }))
})
