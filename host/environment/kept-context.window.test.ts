/*
 * Runs the application with two customers whose model, class and project have the same names, and
 * opens the second while work for the first is under way. The work must stay with the customer for
 * whom it was requested; because the names are equal, only contents, folders and tool calls can
 * show a mix-up. Both tests use one page, so customer A is opened again before each.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { beforeEach, expect, test } from 'vitest'
import { startApplication } from '../testing/application'
import { extractZip } from '../zip/extract-zip'

const LEDGER = '.tarn-forge/deploy-ledger.json'
const SHARED = 'Isv/Isv/AxClass/Shared.xml'

/** Two customers have the same model, class and project. */
function customer(name: string) {
  // Each customer has tools of its own, so their recorded calls show for whom a tool ran.
  const tools = installToolchain(
    tempFolder({
      'Isv/Descriptor/Isv.xml': serializeModelDescriptor({
        name: 'Isv',
        module: 'Isv',
        publisher: name,
        moduleReferences: [],
      }),
      [SHARED]: `<AxClass><Name>Shared</Name><SourceCode><Declaration><![CDATA[
class Shared // STANDIN_WARNING ${name}
{
}
]]></Declaration></SourceCode></AxClass>`,
    }),
  )
  const repository = tempFolder({ 'Main/Main.rnrproj': `<Project><!-- ${name} --></Project>` })
  const profile = {
    kind: 'ude' as const,
    name,
    metadataRoot: tools.root,
    dataverseUrl: `https://${name.toLowerCase()}.example`,
    fnoUrl: `https://${name.toLowerCase()}.fno.example`,
    authProfile: { method: 'device-code' as const },
  }
  return { ...tools, repository, profile }
}
const a = customer('CustomerA')
const b = customer('CustomerB')

const { page } = await startApplication({
  dataFiles: {
    'settings.json': JSON.stringify({
      environmentProfiles: [a.profile, b.profile],
      activeEnvironmentProfile: 'CustomerA',
      activeProject: 'Main/Main.rnrproj',
    }),
  },
  env: { PATH: a.env.PATH },
})

/**
 * `env.setActive` returns when all services have switched to the new metadata root, so later
 * requests meet the new customer. The function runs in the page, where the variables of this file
 * don't exist; name and folder are therefore passed as arguments.
 */
const open = ({ profile, repository }: typeof a) =>
  page.evaluate(
    async (name, folder) => {
      await window.tarnForge.workspace.set(folder)
      await window.tarnForge.env.setActive(name)
    },
    profile.name,
    repository,
  )

beforeEach(() => open(a))

test('a deploy keeps its sources, its server and its history when another customer is opened', async () => {
  // The slow compiler leaves time to open the other customer in the middle of the deploy.
  a.xppc.setOptions({ delayMs: 2000 })
  const deployed = page.evaluate(() => window.tarnForge.deploy.run('Isv', { dbSync: 'Module' }))
  // Without this wait, the switch could come before the compiler has started, and the test would
  // not cover a running build.
  await expect.poll(() => a.xppc.calls().length).toBe(1)
  await open(b)
  // The active project is cleared too, yet the ledger entry must name the one that was active when
  // the deploy began.
  await page.evaluate(() => window.tarnForge.projects.setActive(''))
  expect(await deployed).toMatchObject({ stage: 'done', error: null })

  expect(a.pac.calls().at(-1)?.args).toContain(a.profile.dataverseUrl)
  expect([b.xppc, b.modelUtil, b.pac].flatMap((tool) => tool.calls())).toEqual([])
  expect(existsSync(join(b.repository, LEDGER))).toBe(false)
  const { entries } = JSON.parse(readFileSync(join(a.repository, LEDGER), 'utf8'))
  expect(Object.values(entries)).toMatchObject([
    { envUrl: a.profile.dataverseUrl, history: [{ outcome: 'succeeded', project: 'Main/Main.rnrproj' }] },
  ])
  // While B is open, A's warnings are hidden, but `builtFolder` still tells whose build it was.
  // They reappear below once A is open again.
  const buildState = () => page.evaluate(() => window.tarnForge.build.state())
  expect(await buildState()).toMatchObject({ diagnostics: [], builtFolder: a.root })
  // The status bar would show the result as that of the other customer's package.
  expect((await page.evaluate(() => window.tarnForge.status.get())).compile.lastCompile).toBeNull()
  await open(a)
  expect((await buildState()).diagnostics).toMatchObject([
    { file: pathToFileURL(join(a.root, SHARED)).href, line: 2 },
  ])
})

test('a package has the files of the customer that was open when it was requested', async () => {
  const request = {
    packageName: 'Isv',
    version: '1',
    models: ['Isv'],
    outputPath: join(tempFolder(), 'package.zip'),
    platformVersion: '7.0.1.1',
    platformRelease: 'Update1',
  }
  // Not awaited, so that B is opened while the package is still being created.
  const created = page.evaluate((request) => window.tarnForge.pkg.create(request), request)
  await open(b)
  expect(await created).toMatchObject({ validation: { valid: true } })
  const folder = tempFolder()
  await extractZip(request.outputPath, folder)
  // This path would be the same in a package of B. Only the customer's name in the content tells
  // them apart.
  const assembly = join(folder, 'AOSService/Packages/Isv/bin/Dynamics.AX.Isv.dll')
  expect(readFileSync(assembly, 'utf8')).toContain('CustomerA')
})
