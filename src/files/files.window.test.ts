/*
 * Drives the running application through its pages with real key presses and clicks, and checks
 * the result in the page and on disk. The tests share a start in which Foo.xml is open with
 * unsaved text, so the editor holds `new<a/>` and the file `<a/>`. Saves, dialogs and reloads
 * finish some time after the key press, so the tests wait for a visible sign of them before they
 * go on.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { expect, test, vi } from 'vitest'
import { startApplication } from '../../host/testing/application'
import { pressWithControl } from '../testing/press-with-control'

/**
 * The function runs inside the page and can't see variables of the test, so `row` is passed as an
 * argument.
 */
const relay = (page: Page, ...row: [string, string?]) =>
  page.evaluate((row) => window.tarnForge.menuRelay(...row), row)
const textIn = (page: Page) => page.$eval('.view-lines', ({ textContent }) => textContent)
const tabsOf = (page: Page) =>
  page.$$eval('.editor-tab-label', (tabs) => tabs.map(({ textContent }) => textContent))
/** The shell renders its dialogs next to <body>, and page scripts can't access their content. */
const DIALOG = 'html > div'

async function openFoo() {
  // The `#` in the folder name would start a fragment if a URI contained it unencoded.
  const aotRoot = tempFolder({ 'C#/Foo.xml': '<a/>' })
  const path = join(aotRoot, 'C#/Foo.xml')
  const application = await startApplication({ aotRoot })
  const { page } = application
  const openIn = async (page: Page) => {
    await relay(page, 'menu:workspace-open-file', path)
    await page.waitForSelector('.editor-tab')
  }
  await openIn(page)
  // The cursor of a newly opened file is at its start, so the text goes before `<a/>`.
  await page.keyboard.type('new')
  return { ...application, openIn, textOnDisk: () => readFileSync(path, 'utf8') }
}

test('each shortcut runs its file command once, and Save writes the file that was opened', async () => {
  const { page, textOnDisk } = await openFoo()
  await pressWithControl(page, 's')
  // The title starts with the dot while there is unsaved text. Reading the file before it goes
  // could find the old text.
  await page.waitForFunction(() => !document.title.startsWith('●'))
  expect(textOnDisk()).toBe('new<a/>')

  await pressWithControl(page, 'n')
  await page.waitForFunction(() => document.title.startsWith('Untitled'))
  await pressWithControl(page, 'w')
  await page.waitForFunction(() => document.title.startsWith('Foo'))
  // A second run of Ctrl+N would leave an untitled tab here, and a second run of Ctrl+W would have
  // closed Foo.xml.
  expect(await tabsOf(page)).toEqual(['Foo.xml'])
})

test('two windows share Auto Save and the text of a file', async () => {
  const { page, pages, openIn } = await openFoo()
  await relay(page, 'menu:file-new-window')
  const second = await vi.waitUntil(async () => (await pages()).find((other) => other !== page), 30_000)
  await second.waitForSelector('#editor-groups')
  await openIn(second)
  // The first window hasn't saved yet, so the second shows the text on disk.
  expect(await textIn(second)).toBe('<a/>')

  await relay(second, 'menu:file-toggle-auto-save')
  for (const window of [page, second]) {
    const label = () => window.$eval('[data-row="file-auto-save"]', ({ textContent }) => textContent)
    await expect.poll(label).toBe('✓ Auto Save')
  }
  // No test step saves the file; turning on Auto Save is enough to bring the first window's edit
  // here.
  await expect.poll(() => textIn(second)).toBe('new<a/>')
})

test('closing and reloading a window with unsaved text ask first', async () => {
  const { page, textOnDisk, exited } = await openFoo()
  // With a display the browser's buttons replace ours, and a test can't click those.
  await page.addStyleTag({ content: '.titlebar-controls { display: flex !important }' })
  await page.click('.titlebar-btn.close')
  await page.waitForSelector(DIALOG)
  await page.keyboard.press('Escape')
  await page.waitForSelector(DIALOG, { hidden: true })
  // Escape must also give the focus back to the editor, so that the user can type on.
  expect(await page.evaluate(() => document.activeElement!.closest('.monaco-editor') !== null)).toBe(true)
  expect(await textIn(page)).toBe('new<a/>')

  // A reload by the page itself and one by the shortcut must both ask. Waiting for the dialog to
  // disappear keeps the second round from finding the first one's.
  for (const reload of [() => page.evaluate(() => location.reload()), () => pressWithControl(page, 'r')]) {
    await reload()
    await page.waitForSelector(DIALOG)
    await page.keyboard.press('Escape')
    await page.waitForSelector(DIALOG, { hidden: true })
  }
  expect(await textIn(page)).toBe('new<a/>')

  await page.click('.titlebar-btn.close')
  await page.waitForSelector(DIALOG)
  // The application can exit before the key is released.
  await page.keyboard.press('Enter').catch(() => {})
  // The file is read only after the exit, when the save that Enter has chosen must be complete.
  await exited
  expect(textOnDisk()).toBe('new<a/>')
})

test('Ctrl+R reloads a window with open tabs only after a question', async () => {
  const { page } = await openFoo()
  // With the text saved, only the open tab is left as a reason to ask.
  await pressWithControl(page, 's')
  await page.waitForFunction(() => !document.title.startsWith('●'))
  // Visual Studio renames with this key, pressed twice. The new name must not answer the question.
  await pressWithControl(page, 'r')
  await page.waitForSelector(DIALOG)
  // The line break presses Enter, which must leave the dialog open.
  await page.keyboard.type('new name\n')
  expect(await page.$(DIALOG)).not.toBeNull()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Escape')
  await page.waitForSelector(DIALOG, { hidden: true })
  expect(await tabsOf(page)).toEqual(['Foo.xml'])

  await pressWithControl(page, 'r')
  await page.waitForSelector(DIALOG)
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  // Now Enter, after the arrow key, does confirm. The missing tab shows that the page was
  // reloaded.
  await page.waitForFunction(() => document.querySelector('.editor-tab') === null)
})
