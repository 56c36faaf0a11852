/*
 * Drives the tree in a started application, on metadata folders that exist on disk. One test
 * starts without its folder and retries; the other opens a class by keyboard, saves it and adds a
 * file. Both compare the text of the visible rows, so that collapsed nodes don't count.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { copyFolder } from '@tarn-forge/testing/copy-folder'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

const rows = (page: Page) =>
  page.$$eval('#aot-tree [role=treeitem]', (all) =>
    all.filter((row) => row.checkVisibility()).map((row) => row.textContent!),
  )

test('a missing metadata folder is reported, and "Try again" indexes it once it exists', async () => {
  // The temporary folder exists, but its subfolder `away` doesn't until the samples are copied
  // there.
  const aotRoot = join(tempFolder(), 'away')
  const { page } = await startApplication({ aotRoot })
  await expect.poll(() => rows(page)).toEqual([expect.stringContaining(aotRoot), 'Try again'])
  copyFolder('samples', aotRoot)
  await page.click('#aot-tree .row:not(.tree-message)')
  await expect.poll(() => rows(page)).toEqual(['ApplicationSuite', 'DemoFleet'])
})

test('a class opens by keyboard; after a save the tree updates and keeps its selection', async () => {
  const aotRoot = tempFolder()
  copyFolder('samples', aotRoot)
  const file = join(aotRoot, 'DemoFleet/DemoFleet/AxClass/DemoRentalService.xml')
  const { page } = await startApplication({ aotRoot })
  await page.waitForFunction(() => document.querySelector('#aot-tree')!.textContent!.includes('DemoFleet'))

  await page.focus('#aot-search')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('demofleet')
  for (const key of ['ArrowRight', 'ArrowRight', 'ArrowRight'] as const) await page.keyboard.press(key)
  // Element rows arrive later than the key presses, and a name typed before then would find
  // nothing.
  await page.waitForFunction(() => document.querySelector('#aot-tree li:not(.tree-message)'))
  await page.keyboard.type('demorentalservice')
  // Shift+F10 is the keyboard's way to open a context menu. Enter then takes its first row, "Open
  // DemoRentalService".
  await page.keyboard.down('Shift')
  await page.keyboard.press('F10')
  await page.keyboard.up('Shift')
  await page.waitForSelector('#aot-context-menu ::-p-text(Open DemoRentalService)')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => document.title.startsWith('DemoRentalService.xml'))

  const open = await rows(page)
  await page.evaluate(() => {
    // The mark exists only on this DOM node, so it would be lost if the reload replaced the row.
    document.querySelector<HTMLElement>('#aot-tree .selected')!.dataset.mark = 'same row'
  })
  // The keys go to whatever has the focus, so this also needs the opened editor to have taken it.
  await page.keyboard.type('<!-- zebrafish -->')
  await page.keyboard.down('Control')
  await page.keyboard.press('s')
  await page.keyboard.up('Control')
  await expect.poll(() => readFileSync(file, 'utf8')).toContain('zebrafish')
  writeFileSync(join(aotRoot, 'DemoFleet/DemoFleet/AxClass/DemoZebra.xml'), readFileSync(file))
  // The index must be up to date before the event, or the tree would reload the old rows.
  await page.evaluate(() => window.tarnForge.aot.reindex())
  await page.evaluate(() => window.dispatchEvent(new CustomEvent('xpp:aot-reload')))

  await expect.poll(() => rows(page)).toHaveLength(open.length + 1)
  expect(await page.$eval('#aot-tree .selected', (row) => row.getAttribute('data-mark'))).toBe('same row')
})
