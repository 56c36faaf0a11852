/*
 * Checks which package store supplies the tools and where packages are compiled, using temporary
 * folders with empty files in place of the programs. The cases cover the order of the search:
 * configured folders, then the stores on the VM's drives, then the root's own tools.
 */
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { afterEach, expect, test, vi } from 'vitest'
import { detectToolchain } from './detect-toolchain'

afterEach(() => vi.unstubAllEnvs())

test('finds the tools under the root in any letter case, and lists the packages', () => {
  const root = tempFolder({
    'Bin/Xppc.exe': '',
    'Bin/LabelC.exe': '',
    'Bin/CustomDeployablePackage/ImportISVLicense.zip': '',
    'Fleet/x': '',
    '.git/x': '',
    'notes.txt': '',
  })
  // `Bin` and `.git` are folders too but not packages, and `notes.txt` is no folder, so only
  // `Fleet` is a model.
  expect(detectToolchain({ root })).toEqual({
    xppcPath: join(root, 'Bin', 'Xppc.exe'),
    packagesPath: root,
    folders: { sources: root, compiled: root, references: [root] },
    models: ['Fleet'],
    xppbpPath: null,
    reportscPath: null,
    labelcPath: join(root, 'Bin', 'LabelC.exe'),
    modelUtilPath: null,
    packageTemplatePath: join(root, 'Bin', 'CustomDeployablePackage', 'ImportISVLicense.zip'),
  })
})

// The columns after the name are the root, its references, the store that supplies the tools, the
// folder compiled into, and the references passed on. In the second row the VM's store is
// configured, compiled into and the source of the tools, yet is listed once. In the fourth, the
// VM's store wins although the root has an xppc of its own.
test.each<[string, string, string[], string | null, string, string[]]>([
  ['a repository on a VM', 'repo', [], 'vm', 'vm', ['vm']],
  ['a repository with the store of a VM as its reference', 'repo', ['vm'], 'vm', 'vm', ['vm']],
  ['own packages with a reference folder', 'repo', ['ude'], 'ude', 'repo', ['repo', 'ude']],
  ['a repository with tools of its own on a VM', 'ude', [], 'vm', 'vm', ['vm']],
  ['the store of the VM with a reference folder', 'vm', ['ude'], 'vm', 'vm', ['vm', 'ude']],
])('%s', (_layout, root, references, tools, compiled, compiledReferences) => {
  const drive = tempFolder({
    'AosService/PackagesLocalDirectory/bin/xppc.exe': '',
    'repo/Fleet/x': '',
    'ude/bin/xppc.exe': '',
  })
  const path = (name: string) =>
    name === 'vm' ? join(drive, 'AosService', 'PackagesLocalDirectory') : join(drive, name)
  expect(
    detectToolchain({ root: path(root), references: references.map(path), vmDrives: [drive] }),
  ).toMatchObject({
    packagesPath: tools && path(tools),
    folders: {
      sources: path(root),
      compiled: path(compiled),
      references: compiledReferences.map(path),
    },
  })
})

// The usual store on this drive has a `bin` folder but no xppc, so the search goes on to the
// folder named in web.config.
test("the store of a VM can be the one in its web.config, and isn't searched without asking", () => {
  const configured = tempFolder({ 'bin/xppc.exe': '' })
  const drive = tempFolder({
    'AosService/PackagesLocalDirectory/bin/other.dll': '',
    'AosService/WebRoot/web.config': `<add key="Aos.PackageDirectory" value="${configured}" />`,
  })
  const root = tempFolder()
  expect(detectToolchain({ root, vmDrives: [drive] }).folders.compiled).toBe(configured)
  expect(detectToolchain({ root })).toMatchObject({ xppcPath: null, folders: { compiled: root } })
})

// The first reference is empty and is passed over. Only when neither the references nor the drives
// have tools does the root's own `bin` count.
test('the tools of a root that can be a cloned repository are the last resort', () => {
  const root = tempFolder({ 'bin/xppc.exe': '' })
  const reference = tempFolder({ 'bin/xppc.exe': '' })
  const find = (search: object) => detectToolchain({ root, ...search }).packagesPath
  expect(find({ references: [tempFolder(), reference] })).toBe(reference)
  expect(find({ references: [tempFolder()], vmDrives: [tempFolder()] })).toBe(root)
})
