/*
 * Checks that host and browser end together, by starting the built application, ending one process
 * and watching the other. The data folder ties the processes to each other: `browserOf` finds the
 * browser by it, and a second start in the same folder is turned away.
 */
import { spawn, spawnSync } from 'node:child_process'
import { expect, test, vi } from 'vitest'
import { builtFile } from '../app-folder'
import { browserOf, startApplication } from '../testing/application'
import { tempFolder } from '../testing/temp-folder'

/**
 * Signal 0 only checks for the process; `process.kill` throws if there is none.
 */
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
const startAgain = (dataFolder: string) =>
  spawnSync(process.execPath, [builtFile('main.mjs')], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder },
    encoding: 'utf8',
    timeout: 20_000,
  })

test('a second start says that the application runs already; a killed browser ends the host', async () => {
  const { dataFolder, exited, output } = await startApplication()
  const second = startAgain(dataFolder)
  expect([second.status, second.stderr]).toEqual([
    1,
    'Tarnforge is running already; its window comes to the front.\n',
  ])

  process.kill(browserOf(dataFolder), 'SIGKILL')
  expect(await exited).toBe(1)
  expect(output()).toContain('the browser that draws its windows is gone (SIGKILL)')
})

test.each([
  ['SIGTERM', 0],
  ['SIGKILL', null],
] as const)('%s ends the browser with the host', async (signal, code) => {
  const { dataFolder, exited, host } = await startApplication()
  const browser = browserOf(dataFolder)
  // After SIGTERM the host still exits with code 0. SIGKILL lets it run no more code and gives
  // null, so the browser must end without its help.
  host.kill(signal)
  expect(await exited).toBe(code)
  await vi.waitFor(() => expect(isRunning(browser)).toBe(false), 5_000)
})

test('the application ends with the npm that started it', async () => {
  const dataFolder = tempFolder()
  const npm = spawn('npm', ['start'], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder },
    stdio: 'ignore',
  })
  const browser = await vi.waitFor(() => browserOf(dataFolder), 30_000)
  // Signals npm alone, not the processes below it.
  npm.kill('SIGTERM')
  await vi.waitFor(() => expect(isRunning(browser)).toBe(false), 10_000)
})
