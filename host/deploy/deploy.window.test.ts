import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { UdeAuthProfile } from '@tarn-forge/environment'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import type { StandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { beforeEach, describe, expect, test } from 'vitest'
import { startApplication } from '../testing/application'
import type { DeployOptions } from './channels'

const SECRET = 'top~Secret.42'
const DATAVERSE_URL = 'https://dev.crm.example'
/** Another customer's sign-in is the active one. */
const SIGN_INS = { profiles: ['https://other.crm.example', DATAVERSE_URL], active: 1 }
const { root, env, xppc, powershell, whoami, iisreset, pac } = installToolchain()
const dataFolder = tempFolder()
const temp = tempFolder()
/**
 * Temporary files go to a folder of this test on every platform: Node reads TMPDIR on POSIX
 * systems and TEMP on Windows. The tests can therefore check what a deploy leaves there.
 */
const { page } = await startApplication({
  dataFolder,
  env: { ...env, XPP_UDE_CLIENT_SECRET: SECRET, TMPDIR: temp, TEMP: temp },
})

const deploy = (options?: DeployOptions) =>
  page.evaluate((options) => window.tarnForge.deploy.run('DemoFleet', options), options)
/**
 * Relies on the list giving the newest run first.
 */
const lastRun = () => page.evaluate(async () => (await window.tarnForge.deployLedger.list({})).runs[0])
const steps = (...names: string[]) => names.map((name) => ({ name, ok: true }))

const lastPacCall = () => pac.calls().at(-1)?.args.join(' ')
const signInsOfDeploys = () => pac.records<{ signIn: string }>('deploy').map(({ signIn }) => signIn)

/** Starts the work with a tool that hangs, and returns once it does. */
async function startHanging<T>(tool: StandIn, options: object, work: () => Promise<T>) {
  const hangs = () => tool.records<number[]>('hang')
  // Hangs recorded by earlier tests stay in the list. With 2 of them, the poll waits for a third
  // and the process ids are read from index 2.
  const before = hangs().length
  tool.setOptions(options)
  const result = work()
  await expect.poll(() => hangs().length, { timeout: 30_000 }).toBe(before + 1)
  // The promise is wrapped in an object because an async function that returned it directly would
  // wait for the hanging work to end.
  return { result, pids: hangs()[before] ?? [] }
}

function cancelInTaskCenter(kind: string) {
  return page.evaluate(async (kind) => {
    const operation = (await window.tarnForge.lro.list()).find((candidate) => candidate.kind === kind)
    await window.tarnForge.lro.cancel(operation?.opId ?? '')
  }, kind)
}

function activateUde(authProfile: UdeAuthProfile = { method: 'device-code' }, dataverseUrl = DATAVERSE_URL) {
  const urls = { dataverseUrl, fnoUrl: 'https://fno.example' }
  const profile = { kind: 'ude', name: 'cloud', metadataRoot: root, authProfile, ...urls } as const
  return page.evaluate(async (profile) => {
    await window.tarnForge.env.upsert(profile)
    await window.tarnForge.env.setActive(profile.name)
  }, profile)
}

beforeEach(() => {
  for (const tool of [xppc, powershell, whoami, iisreset, pac]) tool.setOptions({})
})

describe('OneBox', () => {
  test('a deploy builds, syncs, restarts, and is recorded before it responds', async () => {
    expect(await deploy()).toMatchObject({ stage: 'done', steps: steps('build', 'sync', 'restart') })
    expect(await lastRun()).toMatchObject({ outcome: 'succeeded', envUrl: 'local', model: 'DemoFleet' })
    expect(iisreset.calls()).toHaveLength(1)
  })

  test('without elevation no stage runs', async () => {
    whoami.setOptions({ elevated: false })
    expect(await deploy()).toMatchObject({
      stage: 'failed',
      error: expect.stringContaining('ELEVATED'),
      steps: [],
    })
  })

  test('a second deploy is refused, and a cancelled build ends the first', async () => {
    const { result } = await startHanging(xppc, { hang: true }, deploy)
    // The refusal carries the state of the run in progress, hence the stage `build` beside the
    // error.
    expect(await deploy()).toMatchObject({ stage: 'build', error: 'a deploy is already running' })
    await cancelInTaskCenter('build')
    expect(await result).toMatchObject({ stage: 'cancelled', steps: [{ name: 'build', ok: false }] })
  })

  test('"deploy:cancel" kills the restart', async () => {
    const { result, pids } = await startHanging(iisreset, { hang: true }, deploy)
    await page.evaluate(() => window.tarnForge.deploy.cancel())
    // No server operation goes on after a OneBox restart is killed, so there is no error to
    // report.
    expect(await result).toMatchObject({ stage: 'cancelled', error: null })
    await expectProcessGone(...pids)
  })
})

describe('UDE', () => {
  beforeEach(() => activateUde())

  test("a deploy uses the environment's sign-in, and records the package and the server operation", async () => {
    pac.setOptions(SIGN_INS)
    expect(await deploy({ dbSync: 'Module' })).toMatchObject({
      error: null,
      steps: steps('build', 'package', 'convert', 'auth', 'deploy'),
    })
    expect(signInsOfDeploys()).toEqual([DATAVERSE_URL])
    // The sign-in that was active before, number 1, has to be selected again. Polling allows for
    // this to happen after the deploy has responded.
    await expect.poll(lastPacCall).toBe('auth select --index 1')
    const submit = pac.calls().find(({ args }) => args.includes('--package'))
    expect(submit?.args.join(' ')).toContain(
      `TemplatePackage.dll --environment ${DATAVERSE_URL} --package-type erp --logConsole --db-sync Module --modules DemoFleet`,
    )
    expect(
      await page.evaluate(() => window.tarnForge.deploy.lastDeploy({ model: 'DemoFleet' })),
    ).toMatchObject({
      last: { packageHash: expect.stringMatching(/^[0-9a-f]{64}$/), correlationIds: [expect.any(String)] },
    })
    // `readdirSync` throws if the folder is missing, so this expects the folder to exist with
    // nothing left in it.
    expect(readdirSync(join(temp, 'tarn-forge-ude'))).toEqual([])
  })

  test('a second cancel stops the packaging', async () => {
    const { result, pids } = await startHanging(powershell, { hangInProbe: true }, deploy)
    await cancelInTaskCenter('ude deploy')
    await cancelInTaskCenter('ude deploy')
    // `toMatchObject` compares array lengths too: after the build and the packaging, no further
    // stage may be listed.
    expect(await result).toMatchObject({ stage: 'cancelled', steps: [{ ok: true }, { name: 'package' }] })
    await expectProcessGone(...pids)
    expect(readdirSync(join(temp, 'tarn-forge-ude'))).toEqual([])
  })

  test('the wrong build of pac is refused before any stage', async () => {
    pac.setOptions({ dotnetTool: true })
    expect(await deploy()).toMatchObject({ error: expect.stringContaining('(flavor-unverified)'), steps: [] })
  })

  test('cancels detach a sync and a deploy, and each kills only its own pac', async () => {
    const deploying = await startHanging(pac, { ...SIGN_INS, hang: 'deploy' }, deploy)
    // Sign-in 2 is the environment's own, which the hanging deploy has selected by now. The sync
    // thus starts from a selection that isn't the user's.
    const syncing = await startHanging(pac, { ...SIGN_INS, active: 2, hang: 'deploy' }, () =>
      page.evaluate(() => window.tarnForge.deploy.sync('DemoFleet')),
    )
    await cancelInTaskCenter('db sync')
    expect(await syncing.result).toMatchObject({ stage: 'detached' })
    await expectProcessGone(...syncing.pids)
    // The deploy must still be in its stage after the sync's pac has been killed.
    expect(await page.evaluate(() => window.tarnForge.deploy.state())).toMatchObject({ stage: 'deploy' })

    await cancelInTaskCenter('ude deploy')
    // `detachedMessage` writes CONTINUES only when it has a correlation ID, so the hanging pac
    // must have reported one before the cancel.
    expect(await deploying.result).toMatchObject({
      stage: 'cancelled',
      error: expect.stringContaining('CONTINUES'),
    })
    // The window shows the run as cancelled, but the ledger keeps that its server operation was
    // left running.
    expect(await lastRun()).toMatchObject({ outcome: 'detached' })
    await expectProcessGone(...deploying.pids)
    expect(signInsOfDeploys().slice(-2)).toEqual([DATAVERSE_URL, DATAVERSE_URL])
    // Number 1 and not 2: what returns is the selection from before the deploy, not the one the
    // sync found.
    await expect.poll(lastPacCall).toBe('auth select --index 1')
  })

  test('a sync keeps its environment when another is selected during its checks', async () => {
    pac.setOptions(SIGN_INS)
    const before = pac.calls().length
    const result = page.evaluate(() => window.tarnForge.deploy.sync('DemoFleet'))
    // The first new pac call shows that the sync has begun its checks; only then is the
    // environment switched.
    await expect.poll(() => pac.calls().length).toBeGreaterThan(before)
    await activateUde({ method: 'device-code' }, 'https://other.crm.example')
    expect(await result).toEqual({ stage: 'done', error: null })
    // Both the target and the sign-in have to be those from the start of the sync.
    expect(pac.records('deploy').at(-1)).toEqual({ environment: DATAVERSE_URL, signIn: DATAVERSE_URL })
  })

  test('the client secret reaches only pac, even when pac echoes it', async () => {
    await activateUde({ method: 'service-principal', tenantId: 'tenant', clientId: 'client' })
    pac.setOptions({ fail: 'auth' })
    expect(await deploy()).toMatchObject({
      stage: 'failed',
      error: expect.stringContaining('--clientSecret ***'),
    })
    // Proves that pac did receive the secret, without which the searches below would show nothing.
    expect(pac.calls().at(-1)?.args).toContain(SECRET)
    expect(await page.$eval('#build-drawer', ({ textContent }) => textContent)).not.toContain(SECRET)
    // Searches the JSON, JSONL and log files at any depth, except under top-level names that start
    // with `browser`. `isFile` keeps a folder with such an ending from being read.
    const leaks = readdirSync(dataFolder, { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.(jsonl?|log)$/.test(name) && !name.startsWith('browser'))
      .map((name) => join(dataFolder, name))
      .filter((path) => statSync(path).isFile() && readFileSync(path).includes(SECRET))
    expect(leaks).toEqual([])
  })
})
