import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { detectToolchain } from '@tarn-forge/compile-bridge'
import { runProcess } from '@tarn-forge/process-runner'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { PACKAGE_TEMPLATE } from '@tarn-forge/testing/toolchain'
import { afterEach, expect, test, vi } from 'vitest'
import { createBuildRecords } from '../build/build-records'
import { zipArchive } from '../testing/zip-archive'
import { readZip } from '../zip/read-zip'
import { buildModelUtilArgs, findUnifiedPackageOutput, rewriteForUnifiedConversion } from './conversion'
import { packageModule } from './package-step'

afterEach(() => vi.unstubAllEnvs())

test('the converter accepts a package only after the re-wrap', async () => {
  vi.stubEnv('XPP_PACKAGE_TEMPLATE', PACKAGE_TEMPLATE)
  const root = tempFolder({
    '_old/Cars/a': '',
    'Fleet/Cars/a': '',
    'Fleet/Descriptor/Fleet.xml': '<AxModelInfo><Name>Fleet</Name></AxModelInfo>',
    'Fleet/bin/a.dll': 'code',
    'Fleet/Resources/de/a.resources.dll': 'labels',
    'Fleet/Reports/a.rdl': 'report',
  })
  const records = createBuildRecords(tempFolder())
  const packaged = await packageModule('Cars', detectToolchain({ root }), tempFolder(), { records })
  if (!packaged.ok) throw new Error(packaged.detail)
  const out = tempFolder()
  const zipPath = join(out, 'allinone.zip')
  const modelUtil = installStandIn('model-util', join(tempFolder(), 'ModelUtil'))
  const convert = async (input: string) =>
    (await runProcess(modelUtil.path, buildModelUtilArgs(input, out))).exitCode

  expect(await convert(packaged.zipPath)).toBe(1)
  expect(await findUnifiedPackageOutput(out)).toMatchObject({
    detail: expect.stringContaining('<empty folder>'),
  })
  expect(await rewriteForUnifiedConversion(packaged.zipPath, zipPath)).toEqual({
    ok: true,
    zipPath,
    module: 'Fleet',
  })
  expect(readdirSync(out)).toEqual(['allinone.zip'])
  expect(await convert(zipPath)).toBe(0)
  const names: string[] = []
  for await (const { name } of readZip(join(out, 'PackageAssets', 'fleet_1_0_0_1_managed.zip')))
    names.push(name)
  expect(names.sort()).toEqual(['Reports/a.rdl', 'Resources/de/a.resources.dll', 'bin/a.dll'])
  expect(await findUnifiedPackageOutput(out)).toEqual({
    ok: true,
    packagePath: join(out, 'TemplatePackage.dll'),
  })
})

test.each([
  ['more than one model (A, B)', ['AosService/Packages/A/bin/a', 'aosservice/packages/B/bin/b']],
  ['nothing to re-wrap', ['HotfixInstallationInfo.xml']],
  ['lacks a root', ['AosService/Packages/A/bin/a', 'sub/HotfixInstallationInfo.xml']],
])('the re-wrap refuses with "%s"', async (text, names) => {
  const source = join(tempFolder(), 'a.zip')
  writeFileSync(source, await zipArchive(Object.fromEntries(names.map((name) => [name, '']))))
  expect(await rewriteForUnifiedConversion(source, `${source}.out`)).toEqual({
    ok: false,
    detail: expect.stringContaining(text),
  })
})
