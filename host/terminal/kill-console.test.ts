/*
 * Runs killConsole against real processes, with a fake terminal whose kill asks the agent for the
 * process list at once, so the replacement lister is exercised without opening a terminal.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { killConsole } from './kill-console'

/** Lists the programs of a console in the way that node-pty does when it kills a terminal. */
async function listedByKill(pid: number) {
  let listed: Promise<number[]> | undefined
  const agent = { _getConsoleProcessList: async () => [0] }
  // killConsole swaps the method on this same agent object before it calls kill. A result of [0]
  // would therefore mean that the original lister had run.
  killConsole({
    pid,
    _agent: agent,
    kill() {
      listed = agent._getConsoleProcessList()
    },
  })
  return listed
}

test('a terminal whose shell has ended is closed without killing another process', async () => {
  const shell = spawn(process.execPath, ['--version'], { stdio: 'ignore' })
  await once(shell, 'exit')
  expect(await listedByKill(shell.pid!)).toEqual([])
})

test.runIf(process.platform === 'win32')('the programs of a console are found', async () => {
  const shell = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60000)'], {
    windowsHide: true,
    stdio: 'ignore',
  })
  await once(shell, 'spawn')
  try {
    await expect.poll(() => listedByKill(shell.pid!), { timeout: 10_000 }).toContain(shell.pid)
  } finally {
    shell.kill()
  }
})
