import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import type { StandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { expect, test } from 'vitest'
import { startApplication } from '../testing/application'
import { dialogCloses, dialogShows } from '../testing/dialog-shows'

const { root, env, iisreset, pac } = installToolchain()
const dataFolder = tempFolder()
const start = () => startApplication({ dataFolder, env })
type Page = Awaited<ReturnType<typeof start>>['page']

async function deployUntilItHangs(page: Page, tool: StandIn, hang: true | 'deploy') {
  tool.setOptions({ hang })
  // `void` drops the promise of the run, so `evaluate` returns at once instead of waiting for a
  // deploy that hangs.
  await page.evaluate(() => void window.tarnForge.deploy.run('DemoFleet'))
  return tool.waitUntilHanging()
}

const runs = (page: Page) =>
  page.evaluate(async () => {
    const { runs } = await window.tarnForge.deployLedger.list({})
    // Keeps three fields only, so that `toEqual` in the last test can compare a whole run.
    return runs.map(({ outcome, error, correlationIds }) => ({ outcome, error, correlationIds }))
  })

test('closing the last window asks during a deploy, which is then recorded as interrupted', async () => {
  const { page, pages, exited } = await start()
  const pids = await deployUntilItHangs(page, iisreset, true)
  expect(await runs(page)).toMatchObject([{ outcome: 'running', error: null }])
  const close = () => page.evaluate(() => window.tarnForge.win.close())

  await close()
  await dialogShows(page, 'Still running:\\nDeploy DemoFleet to this machine')
  await page.keyboard.press('Escape')
  await dialogCloses(page)
  expect(await pages()).toHaveLength(1)
  await close()
  await dialogShows(page, 'Close Anyway', 'Cancel')
  await page.keyboard.press('ArrowLeft')
  // The application can exit before the key is released.
  await page.keyboard.press('Enter').catch(() => {})
  expect(await exited).toBe(0)
  await expectProcessGone(...pids)
})

test('a cloud deploy keeps the identifier of its server operation when the application is killed', async () => {
  const { page, host, exited } = await start()
  expect(await runs(page)).toMatchObject([{ outcome: 'interrupted', error: expect.any(String) }])
  await page.evaluate(async (metadataRoot) => {
    const urls = { dataverseUrl: 'https://dev.crm.example', fnoUrl: 'https://fno.example' }
    // This method needs no client secret, so the preflight has no reason to refuse the deploy.
    const authProfile = { method: 'device-code' } as const
    await window.tarnForge.env.upsert({ kind: 'ude', name: 'cloud', metadataRoot, authProfile, ...urls })
    await window.tarnForge.env.setActive('cloud')
  }, root)
  const pids = await deployUntilItHangs(page, pac, 'deploy')
  // A killed application can't stop its tools.
  onTeardown(() => {
    for (const pid of pids) process.kill(pid, 'SIGKILL')
  })
  // Waits for the identifier to reach the history while `pac` still hangs, because SIGKILL leaves
  // no chance to write it later. The newest run comes first, and `{}` accepts the interrupted one
  // as it is.
  await expect.poll(() => runs(page)).toMatchObject([{ correlationIds: [expect.any(String)] }, {}])
  host.kill('SIGKILL')
  // The next start uses the same data folder, so the old process has to be gone first.
  await exited

  const next = await start()
  const [{ correlationIds, ...cloud } = expect.unreachable()] = await runs(next.page)
  expect(cloud).toEqual({ outcome: 'detached', error: expect.stringContaining(correlationIds[0]!) })
})
