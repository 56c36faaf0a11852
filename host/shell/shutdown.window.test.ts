import { spawn, spawnSync } from 'node:child_process'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import { builtFile } from '../app-folder'
import { connectToBrowser, REMOTE_DEBUGGING_ENV, startApplication } from '../testing/application'

const isWindows = process.platform === 'win32'
const startAgain = (dataFolder: string) =>
  spawnSync(process.execPath, [builtFile('main.mjs')], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder },
    encoding: 'utf8',
    timeout: 20_000,
  })

test('a second start reports the running instance; the host exits when its browser is killed', async () => {
  const { dataFolder, browserPid, exited, output } = await startApplication()
  const second = startAgain(dataFolder)
  expect([second.status, second.stderr]).toEqual([
    1,
    'Tarnforge is running already; its window comes to the front.\n',
  ])

  process.kill(browserPid, 'SIGKILL')
  expect(await exited).toBe(1)
  const how = isWindows ? 'exit code 1' : 'SIGKILL'
  expect(output()).toContain(`the browser that draws its windows is gone (${how})`)
})

// On Windows, any signal from another process terminates the host immediately.
test.each([
  ['SIGTERM', isWindows ? null : 0],
  ['SIGKILL', null],
] as const)('%s stops both the host and the browser', async (signal, code) => {
  const { browserPid, exited, host } = await startApplication()
  host.kill(signal)
  expect(await exited).toBe(code)
  await expectProcessGone(browserPid)
})

test('a crashed page is reloaded and tells the user that unsaved text was lost', async () => {
  const { page } = await startApplication()
  const session = await page.createCDPSession()
  const reloaded = new Promise((resolve) => session.once('Inspector.targetReloadedAfterCrash', resolve))
  await session.send('Inspector.enable')
  session.send('Page.crash').catch(() => {
    // The command gets no response.
  })
  await reloaded
  const pageContent = async () =>
    JSON.stringify(await session.send('DOM.getDocument', { depth: -1, pierce: true }))
  await expect.poll(pageContent, { timeout: 30_000 }).toContain('Any unsaved text in it was lost.')
})

test.skipIf(isWindows)('the application exits with the npm process that started it', async () => {
  const dataFolder = tempFolder()
  const npm = spawn('npm', ['start'], {
    env: { ...process.env, ...REMOTE_DEBUGGING_ENV, XPP_DATA_FOLDER: dataFolder },
    stdio: 'ignore',
  })
  const { browserPid } = await vi.waitFor(() => connectToBrowser(dataFolder), 30_000)
  npm.kill('SIGTERM')
  await expectProcessGone(browserPid)
})
