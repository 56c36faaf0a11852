import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { claimDataFolder } from './single-instance'

test('one process locks the data folder and is notified of later starts', async () => {
  const folder = tempFolder()
  const onSecondStart = vi.fn()
  const release = await claimDataFolder(folder, onSecondStart)
  expect(await claimDataFolder(folder, vi.fn())).toBeNull()
  await expect.poll(() => onSecondStart).toHaveBeenCalledOnce()

  release!()
  const next = await claimDataFolder(folder, vi.fn())
  expect(next).not.toBeNull()
  next!()
})

test.skipIf(process.platform === 'win32')(
  'a killed process leaves nothing that blocks the next start',
  async () => {
    const folder = tempFolder({
      'holder.cjs': `require('net').createServer().listen(__dirname + '/running.sock', () => process.send('up'))`,
    })
    const holder = fork(join(folder, 'holder.cjs'))
    await once(holder, 'message')
    holder.kill('SIGKILL')
    await once(holder, 'exit')

    const claims = await Promise.all([claimDataFolder(folder, vi.fn()), claimDataFolder(folder, vi.fn())])
    expect(claims.filter((claim) => claim)).toHaveLength(1)
    for (const release of claims) release?.()
  },
)
