import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { installStandIn, type StandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { expect, test } from 'vitest'
import { startApplication } from '../testing/application'

/**
 * `name` is the model and `module` the package that it is compiled into. `FleetTest` names `Fleet`
 * as its module, so its sources count as sources of that package.
 */
const descriptor = (name: string, module: string, moduleReferences: string[] = []) =>
  serializeModelDescriptor({ name, module, publisher: 'Contoso', layer: '14', id: '9000', moduleReferences })
const element = (type: string, name: string, source = '') =>
  `<${type}><Name>${name}</Name><SourceCode><Declaration><![CDATA[\n${source}\n]]></Declaration></SourceCode></${type}>`

const LABELS = 'Fleet/Fleet/AxLabelFile/LabelResources/de/Fleet.de.label.txt'
const TEST_CLASS = element(
  'AxClass',
  'CarTest',
  'class CarTest extends SysTestCase { [SysTestMethod] void testIt() {} }',
)
/** A package with a linked model, which references one that came compiled. */
const { root, env, ...tools } = installToolchain(
  tempFolder({
    'Fleet/Descriptor/Fleet.xml': descriptor('Fleet', 'Fleet', ['Vendor']),
    'Fleet/Descriptor/FleetTest.xml': descriptor('FleetTest', 'Fleet'),
    'Fleet/Fleet/AxTable/Car.xml': element('AxTable', 'Car'),
    'Fleet/Fleet/AxClass/Run.xml': element('AxClass', 'Run'),
    [LABELS]: 'Car=Auto',
    'Vendor/Descriptor/Vendor.xml': descriptor('Vendor', 'Vendor'),
    'Vendor/bin/Dynamics.AX.Vendor.dll': '',
    'Vendor/XppMetadata/Vendor/AxClass/Secret.xml': element('AxClass', 'Secret'),
  }),
)
const repository = tempFolder({ 'AxClass/CarTest.xml': TEST_CLASS })
// The model's folder is a link, so a write in `repository` also changes the file under
// `Fleet/FleetTest`.
symlinkSync(repository, join(root, 'Fleet/FleetTest'), 'junction')
installStandIn('sys-test-console', join(root, 'bin/SysTestConsole.17.0.exe'))
const { page } = await startApplication({ env })
// Builds take the references between packages from the index, so the test starts only after the
// index reports this.
await page.waitForFunction(async () => (await window.tarnForge.aot.summary()).tier4Complete)

/** Returns which tools the work has called. */
async function callsDuring(work: () => Promise<unknown>): Promise<string[]> {
  const count = () =>
    Object.entries(tools).map(([name, tool]: [string, StandIn]) => [name, tool.calls()] as const)
  // Remembers how many calls each tool had, so that `slice` below leaves only the new ones.
  const before = new Map(count().map(([name, calls]) => [name, calls.length]))
  await work()
  // The calls are grouped by tool, in the order of `tools`. The expected lists therefore don't
  // show in which order different tools ran.
  return count().flatMap(([name, calls]) =>
    calls.slice(before.get(name)).flatMap(({ args }) => {
      const text = args.join(' ')
      // Leaves out the calls that only query the system, so that the lists show the actual work.
      if (/whoami|Get-Module/.test(name + text)) return []
      // Only one of the two groups can match, and `join` turns the other into an empty text.
      // `-modelmodule=Fleet` for xppc gives `xppc Fleet`, and a call without either gives the bare
      // name, such as `iisreset`.
      return `${name} ${/-modelmodule=(\S+)|(Invoke-\S+)/.exec(text)?.slice(1).join('') ?? ''}`.trim()
    }),
  )
}

test('only what is compiled is synchronized, packaged and tested, and nothing is compiled in vain', async () => {
  const sync = () => page.evaluate(() => window.tarnForge.deploy.sync('Fleet'))
  const buildProject = () =>
    page.evaluate(() =>
      window.tarnForge.build.start({
        modules: ['Fleet'],
        elements: { projectName: 'P', refs: [{ axType: 'AxClass', name: 'Run' }] },
      }),
    )
  // `Vendor` came compiled, so asking for it directly calls no tool.
  expect(
    await callsDuring(() => page.evaluate(() => window.tarnForge.build.start({ modules: ['Vendor'] }))),
  ).toEqual([])
  // The referenced `Vendor` is included here, yet only `Fleet` may reach the compiler. The options
  // are passed as an argument because the function runs in the page, where variables of the test
  // don't exist.
  const options = { buildReferencedPackages: true }
  expect(
    await callsDuring(() =>
      page.evaluate((options) => window.tarnForge.build.start({ modules: ['Fleet'], options }), options),
    ),
  ).toEqual(['xppc Fleet'])
  expect(await sync()).toEqual({ stage: 'done', error: null })

  writeFileSync(join(root, 'Fleet/Fleet/AxTable/Car.xml'), element('AxTable', 'Car', '// a new field'))
  // This build covers only the class `Run`, so the change to the table remains uncompiled and the
  // sync has to refuse, naming the file.
  await buildProject()
  expect(await sync()).toMatchObject({ stage: 'failed', error: expect.stringContaining('AxTable/Car.xml') })

  const deploy = () => page.evaluate(() => window.tarnForge.deploy.run('Fleet'))
  expect(await callsDuring(deploy)).toEqual([
    'xppc Fleet',
    'labelc Fleet',
    'powershell Invoke-D365DbSync',
    'iisreset',
  ])
  // The labels haven't changed since the first deployment, so labelc is no longer called.
  expect(await callsDuring(deploy)).toEqual(['xppc Fleet', 'powershell Invoke-D365DbSync', 'iisreset'])

  // One added space is enough to count as an unbuilt change.
  writeFileSync(join(repository, 'AxClass/CarTest.xml'), `${TEST_CLASS} `)
  const outputPath = join(tempFolder(), 'package.zip')
  const request = { packageName: 'Fleet', version: '1', models: ['Fleet'], outputPath }
  // Packaging fails although the change is in `FleetTest` and only the model `Fleet` is requested,
  // since both belong to one package.
  await expect(page.evaluate((request) => window.tarnForge.pkg.create(request), request)).rejects.toThrow(
    'FleetTest/AxClass/CarTest.xml',
  )
  // Unlike packaging, a test run goes ahead with the old output, and its summary says what it
  // didn't cover.
  await page.evaluate(() => window.tarnForge.tests.start({ classes: ['CarTest'] }))
  expect((await page.evaluate(() => window.tarnForge.tests.state())).summary).toMatchObject({
    untested: 'without the unbuilt changes in Fleet',
  })
})
