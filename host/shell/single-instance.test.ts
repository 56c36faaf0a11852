import { fork } from 'node:child_process'
import { once } from 'node:events'
import { connect, Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { claimDataFolder } from './single-instance'

vi.mock('node:net', async (original) => {
  const net = await original<typeof import('node:net')>()
  return { ...net, connect: vi.fn(net.connect) }
})

const other = { onSecondStart() {}, isQuitting: () => false }

test.each([
  ['', tempFolder()],
  // The system refuses a socket there, as it does on a FAT volume.
  [' that holds no sockets', join(tempFolder(), 'missing')],
])(
  'one process locks a data folder%s, is notified of later starts, and lets them wait while it quits',
  async (_, folder) => {
    let isQuitting = false
    const onSecondStart = vi.fn()
    const release = await claimDataFolder(folder, { onSecondStart, isQuitting: () => isQuitting })
    expect(await claimDataFolder(folder, other)).toBe('notified')
    await expect.poll(() => onSecondStart).toHaveBeenCalledOnce()

    isQuitting = true
    const next = claimDataFolder(folder, other)
    expect(await Promise.race([next, sleep(200, 'waits')])).toBe('waits')
    if (typeof release === 'function') release()
    const releaseNext = await next
    if (typeof releaseNext === 'string') throw new Error(releaseNext)
    releaseNext()
    expect(onSecondStart).toHaveBeenCalledOnce()
  },
)

test('a holder that runs as administrator is recognised, and keeps its lock', async () => {
  const folder = tempFolder()
  const release = await claimDataFolder(folder, other)
  vi.mocked(connect).mockImplementationOnce(() => {
    const socket = new Socket()
    socket.destroy(Object.assign(new Error('denied'), { code: 'EACCES' }))
    return socket
  })
  expect(await claimDataFolder(folder, other)).toBe('denied')
  expect(await claimDataFolder(folder, other)).toBe('notified')
  if (typeof release === 'function') release()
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

    const claims = await Promise.all([claimDataFolder(folder, other), claimDataFolder(folder, other)])
    const releases = claims.filter((claim) => typeof claim === 'function')
    expect(releases).toHaveLength(1)
    for (const release of releases) release()
  },
)
