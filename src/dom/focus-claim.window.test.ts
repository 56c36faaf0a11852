/*
 * Types into the running application right after asking for a view, without waiting until that is
 * shown. The keys must then reach the new view, in full and in order, and not the document that
 * was open before. Results are polled, because loading ends some time after the typing. The steps
 * of the first test share a page, and each starts from the view and the text that the last one
 * left.
 */
import { delimiter, join } from 'node:path'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'
import { pressWithControl } from '../testing/press-with-control'

test('what is typed without a pause reaches the view that the user has called', async () => {
  const aotRoot = tempFolder({ 'Fleet/Fleet/AxClass/Car.xml': '<a/>', 'Fleet/Fleet/AxClass/Bus.xml': '<b/>' })
  const shells = tempFolder()
  installStandIn('pwsh', join(shells, 'pwsh'))
  // The new folder comes first, so a `pwsh` in it is found before an installed one.
  const env = { PATH: `${shells}${delimiter}${process.env.PATH}` }
  const { page } = await startApplication({ aotRoot, env })
  // Line breaks aren't part of `textContent`: `first` and `second` on two lines read as
  // `firstsecond`.
  const text = () => page.$eval('.view-lines', ({ textContent }) => textContent)
  const open = (relPath: string) =>
    page.evaluate(
      (relPath) => dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath } })),
      relPath,
    )

  await open('Fleet/Fleet/AxClass/Car.xml')
  await page.keyboard.type('1')
  await expect.poll(text).toBe('1<a/>')

  // The first use loads the terminal and starts its shell.
  await pressWithControl(page, 'Backquote')
  // The shell has to work out the sum. `typed-42` therefore shows that the command ran, while the
  // typed line itself only contains `typed-$((40 + 2))`.
  await page.keyboard.type('echo typed-$((40 + 2))\n')
  const terminal = () => page.evaluate(() => document.querySelector('.xterm-rows')?.textContent ?? '')
  await expect.poll(terminal).toContain('typed-42')
  expect(await text()).toBe('1<a/>')

  await page.click('.view-lines')
  await pressWithControl(page, 'n')
  await page.keyboard.type('first\nsecond')
  await expect.poll(text).toBe('firstsecond')

  await pressWithControl(page, ',')
  await page.keyboard.type('theme')
  await expect
    .poll(() => page.evaluate(() => document.querySelector<HTMLInputElement>('#settings-search')?.value))
    .toBe('theme')
  await page.keyboard.press('Escape')
  expect(await text()).toBe('firstsecond')

  await open('Fleet/Fleet/AxClass/Bus.xml')
  await page.keyboard.type('2')
  await expect.poll(text).toBe('2<b/>')
})

test('what is typed after the name of a new file is in that file', async () => {
  // The name begins like the text typed below. If that text went to the file list, it could find
  // and open this file.
  const workspaceRoot = tempFolder({ 'line.txt': 'other' })
  const { page } = await startApplication({
    dataFiles: { 'settings.json': JSON.stringify({ settingsVersion: 3, workspaceRoot }) },
  })
  await page.waitForSelector('.explorer-ops-root')
  await page.click('.explorer-ops-root', { button: 'right' })
  await page.locator('.aot-context-item ::-p-text(New File)').click()
  await page.keyboard.type('notes.txt\nline one\nline two')
  await expect
    .poll(() => page.$eval('.view-lines', ({ textContent }) => textContent?.replaceAll('\u00a0', ' ')))
    .toBe('line oneline two')
  const tabs = () => page.$$eval('.editor-tab-label', (all) => all.map(({ textContent }) => textContent))
  expect(await tabs()).toContain('notes.txt')
  expect(await tabs()).not.toContain('line.txt')
})
