import { join } from 'node:path'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { expect, test } from 'vitest'
import { startApplication } from '../testing/application'

const { root, env, xppc, powershell } = installToolchain()
installStandIn('sys-test-console', join(root, 'bin/SysTestConsole.17.0.exe'), { delayMs: 0 })
const { page } = await startApplication({ env })
await page.waitForFunction(async () => (await window.tarnForge.aot.summary()).tier4Complete)

const build = () =>
  page.evaluate(() =>
    window.tarnForge.build.start({
      modules: ['DemoFleet'],
      options: { buildLabels: true, buildReports: true },
    }),
  )

function createPackage() {
  const outputPath = join(tempFolder(), 'package.zip')
  const request = { packageName: 'Fleet', version: '1', models: ['DemoFleet'], outputPath }
  return page.evaluate((request) => window.tarnForge.pkg.create(request), request)
}

/** Waits until the operation of this kind waits for the sync, and returns a function that cancels it. */
async function expectWaiting(kind: string) {
  const find = () =>
    page.evaluate(async (kind) => (await window.tarnForge.lro.list()).find((op) => op.kind === kind), kind)
  const progress = expect.stringContaining('waiting for the database sync for DemoFleet')
  await expect.poll(find, { timeout: 10_000 }).toMatchObject({ progress })
  // The poll only asserts, so the operation is looked up once more for its id.
  const opId = (await find())?.opId ?? ''
  return () => page.evaluate((opId) => window.tarnForge.lro.cancel(opId), opId)
}

test('whatever uses the compiled packages waits for a sync, and can be cancelled meanwhile', async () => {
  await build()
  powershell.setOptions({ hang: true })
  const syncing = page.evaluate(() => window.tarnForge.deploy.sync('DemoFleet'))
  // Started any earlier, the deploy could overtake the sync and would have nothing to wait for.
  await powershell.waitUntilHanging()

  const deploying = page.evaluate(() => window.tarnForge.deploy.run('DemoFleet'))
  // The deploy waits in its build step, which is listed as an operation of its own. The cancel
  // below goes to the entry of kind "deploy" instead.
  await expectWaiting('build')
  await page.evaluate(async () => {
    const deploy = (await window.tarnForge.lro.list()).find(({ kind }) => kind === 'deploy')
    await window.tarnForge.lro.cancel(deploy?.opId ?? '')
  })
  expect(await deploying).toMatchObject({ stage: 'cancelled', steps: [{ name: 'build', ok: false }] })

  // The rejection becomes text at once, so it isn't unhandled while `expectWaiting` still polls.
  const cancelled = createPackage().catch(String)
  await (await expectWaiting('package'))()
  expect(await cancelled).toContain('cancelled')

  const results = [build(), createPackage()]
  await expectWaiting('build')
  await expectWaiting('package')
  const testing = page.evaluate(() => window.tarnForge.tests.start({ classes: ['DemoRentalServiceTest'] }))
  await expectWaiting('test run')
  // This ends the hanging sync, which reports "failed". The build, the package and the test run
  // that waited for it then go on and succeed.
  await page.evaluate(() => window.tarnForge.deploy.cancel())
  expect(await syncing).toMatchObject({ stage: 'failed' })
  expect(await Promise.all(results)).toMatchObject([{ lastResult: { exitCode: 0 } }, { warnings: [] }])
  expect(await testing).toEqual({ ok: true })
})

test('a deploy waits for a build, and a sync meanwhile does not make it fail', async () => {
  // Clears the `hang` of the first test, or the sync below would never end.
  powershell.setOptions({})
  xppc.setOptions({ hang: true })
  const building = build()
  await xppc.waitUntilHanging()
  const deploying = page.evaluate(() => window.tarnForge.deploy.run('DemoFleet'))
  const output = () => page.$eval('#build-output', ({ textContent }) => textContent)
  await expect.poll(output, { timeout: 10_000 }).toContain('waiting for the running build to end')

  // Set before the cancel, because the deploy's own compile starts soon after it. Its 3 seconds
  // leave time to start a sync meanwhile.
  xppc.setOptions({ delayMs: 3000 })
  const compiles = xppc.calls().length
  await page.evaluate(() => window.tarnForge.menuRelay('menu:run-cancel-build'))
  expect((await building).lastResult).toMatchObject({ exitCode: -1 })
  // One call more than before the cancel means that the deploy is now compiling.
  await expect.poll(() => xppc.calls().length, { timeout: 10_000 }).toBeGreaterThan(compiles)
  const syncing = page.evaluate(() => window.tarnForge.deploy.sync('DemoFleet'))
  expect(await deploying).toMatchObject({ stage: 'done', error: null })
  expect(await syncing).toEqual({ stage: 'done', error: null })
})
