/*
 * Tests the started application as a whole: the first start with its sample, the Edit menu between
 * code and text field, and accessibility in two themes. The tests share one page and run in order.
 * Menu rows are sent through the same relay that the page uses, without opening a menu, while keys
 * and clicks go through the browser.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type * as axeCore from 'axe-core'
import { expect, test } from 'vitest'
import { defaultAotRoot } from '../../host/environment/default-root'
import { startApplication } from '../../host/testing/application'

/**
 * Exists only inside the page, once the script of axe has been evaluated there; the import above
 * gives just its types.
 */
declare const axe: typeof axeCore

const { page } = await startApplication()

/**
 * The arguments are handed over separately, because the callback runs in the page and can't see
 * the variables of the test.
 */
const relay = (channel: string, ...args: string[]) =>
  page.evaluate((channel, args) => window.tarnForge.menuRelay(channel, ...args), channel, args)
/**
 * Includes the class for visible, so waiting for it means waiting until the search box is open.
 */
const FIND_BOX = '.find-widget.visible .find-part textarea'
/**
 * Reads the active group alone, and of it only the lines that the editor has drawn.
 */
const lines = () =>
  page.$$eval('.editor-group.active .view-line', (all) =>
    // The editor renders spaces as non-breaking spaces.
    all.map(({ textContent }) => textContent!.replaceAll('\u00a0', ' ')),
  )

test('a first start shows the sample, and Ctrl+\\ shows it in a second group', async () => {
  await page.waitForSelector('[data-uri="file:///sample.xpp"]')
  await page.keyboard.down('Control')
  await page.keyboard.press('Backslash')
  await page.keyboard.up('Control')
  // One tab in each of the two groups, both for the sample.
  await expect.poll(() => page.$$eval('.editor-tab', (tabs) => tabs.length)).toBe(2)
  expect(await lines()).toContain('public class SalesOrderService')
})

test('the Edit menu uses the language at the cursor and pastes into the focused field', async () => {
  const element = join(defaultAotRoot(), 'ApplicationSuite/Foundation/AxClass/SelfTestCdataClass.xml')
  await relay('menu:workspace-open-file', element)
  await page.waitForSelector('[data-uri$="SelfTestCdataClass.xml"].active')
  // The embedded code is treated as X++ only after it has been tokenized.
  await page.waitForFunction(() =>
    [...document.querySelectorAll('.view-line span span')].some(({ textContent }) => textContent === 'int'),
  )

  await relay('menu:edit-find')
  await page.waitForSelector(FIND_BOX)
  await page.keyboard.type('total')
  // Closes the search and leaves its match selected in the code, so the copy that follows takes
  // "total".
  await page.keyboard.press('Escape')
  await relay('menu:edit-copy')
  await relay('menu:edit-toggle-line-comment')
  // The line comment of X++ proves that the language at the cursor was used; XML around it would
  // give `<!-- -->`.
  await expect.poll(() => lines()).toContain('        // int total = ;')

  await relay('menu:edit-find')
  await page.waitForSelector(FIND_BOX)
  // Empties the box first, so that the "total" expected below can only come from the clipboard.
  await page.keyboard.press('Delete')
  await relay('menu:edit-paste')
  await expect.poll(() => page.$eval(FIND_BOX, (box) => (box as HTMLTextAreaElement).value)).toBe('total')
  // Unchanged code shows that the paste went to the box and not to the editor as well.
  expect(await lines()).toContain('        // int total = ;')
})

test('the workbench, the palette and a dialog are accessible in both themes', async () => {
  // Evaluated as source text, the script defines the global `axe` in the page.
  await page.evaluate(readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8'))
  const expectNoViolations = async () => {
    const violations = await page.evaluate(async () => {
      // The rule forbids the tree's `summary` elements to be tree items, but Chromium exposes them as such.
      const { violations } = await axe.run({ rules: { 'aria-allowed-role': { enabled: false } } })
      // One entry for each element, so that a failure names the rule and the markup.
      return violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))
    })
    expect(violations).toEqual([])
  }
  for (const theme of ['light', 'dark']) {
    // Sets the theme directly on each element that carries one, without going through the
    // settings.
    await page.$$eval(
      '[data-theme]',
      (roots, theme) => roots.forEach((root) => void root.setAttribute('data-theme', theme)),
      theme,
    )
    await page.click('.titlebar-command-center')
    await page.waitForSelector('.quick-open')
    await expectNoViolations()
    // Closed before the dialog opens, so that each check sees one of them over the workbench.
    await page.keyboard.press('Escape')
    await relay('menu:model-create')
    await page.waitForSelector('.dialog-backdrop')
    await expectNoViolations()
    await page.keyboard.press('Escape')
  }
})
