/*
 * Starts the application on temporary folders and renames one class twice, checking the editor,
 * the disk and the project file. The first rename meets a saved text, the second an unsaved edit,
 * so the second part builds on the state that the first leaves behind.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../testing/application'
import { emptyProjectData, parseProject, serializeProject } from '../rnrproj'

const CLASSES = 'Pkg/Pkg/AxClass'

test('the editor and the project follow a renamed class', async () => {
  const aotRoot = tempFolder({
    [`${CLASSES}/Foo.xml`]:
      '\uFEFF<AxClass><Name>Foo</Name><SourceCode><Declaration>class Foo {}</Declaration></SourceCode></AxClass>',
  })
  // The project lies outside the metadata root and is found through the `workspaceRoot` setting.
  const elements = [{ axType: 'AxClass', name: 'Foo', folder: '' }]
  const workspaceRoot = tempFolder({ 'P.rnrproj': serializeProject({ ...emptyProjectData(), elements }) })
  const { page } = await startApplication({
    aotRoot,
    dataFiles: { 'settings.json': JSON.stringify({ workspaceRoot }) },
  })
  await page.evaluate(
    `dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath: '${CLASSES}/Foo.xml' } }))`,
  )
  await page.waitForSelector('.editor-tab ::-p-text(Foo)')

  // The request is refused until the index is ready.
  await expect
    .poll(() =>
      page.evaluate("tarnForge.projects.renameElement({ name: 'Foo', axType: 'AxClass', newName: 'Bar' })"),
    )
    .toEqual({ ok: true, newPath: `${CLASSES}/Bar.xml`, refsUpdated: 1 })
  await page.waitForSelector('.editor-tab ::-p-text(Bar)')
  await page.waitForSelector('.view-line ::-p-text(Bar)')
  // The full listing also shows that `Foo.xml` is gone.
  expect(readdirSync(join(aotRoot, CLASSES))).toEqual(['Bar.xml'])
  expect(parseProject(readFileSync(join(workspaceRoot, 'P.rnrproj'), 'utf8')).elements).toMatchObject([
    { name: 'Bar' },
  ])

  // Unsaved text gets the new name too, and can still be saved.
  await page.click('.view-line')
  // Adds a line break without saving, so the editor's text now differs from the file.
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await expect
    .poll(() =>
      page.evaluate("tarnForge.projects.renameElement({ name: 'Bar', axType: 'AxClass', newName: 'Baz' })"),
    )
    .toMatchObject({ ok: true })
  await page.waitForSelector('.view-line ::-p-text(Baz)')
  await page.keyboard.down('Control')
  await page.keyboard.press('s')
  await page.keyboard.up('Control')
  // The file began without any line break, so the `\n` can only come from the Enter key. It proves
  // that the edit was saved under the new name.
  await expect
    .poll(() => readFileSync(join(aotRoot, CLASSES, 'Baz.xml'), 'utf8'))
    .toMatch(/<Name>Baz<.*class Baz .*\n/)
})
