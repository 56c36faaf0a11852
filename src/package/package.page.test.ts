/*
 * Drives the package dialog through a workbench page whose host calls get scripted answers, and
 * reads the outcome from the build output. The first test goes from no selection over a cancelled
 * file choice to a written package; the second lets creation fail and checks what the next dialog
 * proposes. Both share one page, so the output and the remembered request carry over.
 */
import { expect, test } from 'vitest'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

declare const { startPackage }: typeof start

const page = await openWorkbenchWith('package/start')
await page.evaluate(() => startPackage(workbench))

const output = () => page.$eval('#build-output', (element) => element.textContent)
/**
 * Clicks through the DOM, so the element needn't be visible or uncovered.
 */
const click = (selector: string) => page.$eval(selector, (element) => (element as HTMLElement).click())

async function openDialog() {
  await page.evaluate(() => {
    // Only a package has compiled output, not each of its models.
    answers['aot.listModels'] = [
      { name: 'fleet', modules: ['fleet', 'Extra'] },
      { name: 'Sales', modules: ['Sales'] },
    ]
    answers['pkg.chooseOutput'] = (name) => `/out/${name}`
    dispatchEvent(new CustomEvent('xpp:create-package'))
  })
  await page.waitForSelector('#pkg-models')
}

test('asks for a model, then reports the package with its warnings and problems', async () => {
  await openDialog()
  expect(await page.$$eval('.pkg-model-row', (rows) => rows.map((row) => row.textContent))).toEqual([
    'fleet',
    'Sales',
  ])
  await click('#scaffold-ok')
  await expect.poll(output).toContain('no models selected')

  await page.evaluate(() => {
    answers['pkg.create'] = ({ outputPath, models }) => ({
      zipPath: outputPath,
      sizeBytes: 1.5 * 2 ** 20,
      entries: 9,
      models,
      warnings: ['first'],
      validation: { valid: false, problems: ['a', 'b'], warnings: ['second'], entries: 9 },
    })
  })
  // An empty name makes the proposed file name fall back to 'package'.
  await page.$eval('input#pkg-name', (input) => (input.value = ''))
  await click('.pkg-model-row input')
  await page.evaluate(() => {
    // Replaces itself with a fixed path on the first call and returns null, so the second call
    // gets the path proposed in the first.
    answers['pkg.chooseOutput'] = (name) => {
      answers['pkg.chooseOutput'] = `/out/${name}`
      return null
    }
  })
  // The first time, the file dialog is cancelled, which changes nothing.
  await click('#scaffold-ok')
  // Waits until the cancelled choice has released the button.
  await page.waitForSelector('#scaffold-ok:enabled')
  await click('#scaffold-ok')
  await expect
    .poll(output)
    .toContain(
      'SUCCESS: wrote /out/package-1.0.0.zip (1.5 MB, 9 entries, models: fleet)\nwarning: first\nwarning: second\nvalidation problems: a; b\n',
    )
  expect(await page.$('#scaffold-overlay')).toBeNull()
})

test('reports a refusal as the last line', async () => {
  await openDialog()
  await page.evaluate(() => {
    answers['pkg.create'] = () => Promise.reject(new Error('stale'))
  })
  await click('.pkg-model-row input')
  await click('#scaffold-ok')
  await expect.poll(output).toMatch(/for fleet\.\.\.\nFAILED: stale\n$/)
  const checked = () => page.$$eval('.pkg-model-row input', (all) => all.map(({ checked }) => checked))
  // The failed request is still remembered, so its model is checked again.
  await openDialog()
  expect(await checked()).toEqual([true, false])

  // Another environment can have a package of the same name.
  await click('#scaffold-cancel')
  await page.evaluate(() => {
    // A copy is a different object, and the dialog compares contexts by identity.
    const other = { ...window.tarnForge }
    Object.assign(window.tarnForge, { currentContext: () => other })
  })
  await openDialog()
  expect(await checked()).toEqual([false, false])
})
