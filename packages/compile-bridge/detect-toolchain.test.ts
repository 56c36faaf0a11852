import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { afterEach, expect, test, vi } from 'vitest'
import { detectToolchain } from './detect-toolchain'

afterEach(() => vi.unstubAllEnvs())

test('finds the tools under a root in any letter case, and lists the packages', () => {
  const root = tempFolder({
    'Bin/Xppc.exe': '',
    'Bin/LabelC.exe': '',
    'Fleet/x': '',
    '.git/x': '',
    'notes.txt': '',
  })
  expect(detectToolchain(root)).toEqual({
    xppcPath: join(root, 'Bin', 'Xppc.exe'),
    packagesPath: root,
    models: ['Fleet'],
    xppbpPath: null,
    reportscPath: null,
    labelcPath: join(root, 'Bin', 'LabelC.exe'),
  })
})

test('without a root it tries XPP_AOT_ROOT, then the service drive and its web.config', () => {
  const [envRoot, configured] = [tempFolder({ 'bin/xppc.exe': '' }), tempFolder({ 'bin/xppc.exe': '' })]
  const drive = tempFolder({
    'AosService/PackagesLocalDirectory/bin/other.dll': '',
    'AosService/WebRoot/web.config': `<add key="Aos.PackageDirectory" value="${configured}" />`,
  })
  vi.stubEnv('ServiceDrive', `${drive} `)
  vi.stubEnv('XPP_AOT_ROOT', envRoot)
  expect(detectToolchain().packagesPath).toBe(envRoot)
  expect(detectToolchain(join(drive, 'missing')).xppcPath).toBeNull()
  vi.stubEnv('XPP_AOT_ROOT', tempFolder())
  expect(detectToolchain().packagesPath).toBe(configured)
})
