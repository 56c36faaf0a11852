/*
 * Takes the whole application through a first start: release notes, tour, welcome page, and
 * opening a class by name. It is one long test because each stage depends on what the one before
 * left behind.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'
import { pause } from '../testing/pause'

test("a new user sees What's New, then the tour, and opens a class from the welcome page", async () => {
  const aotRoot = tempFolder({
    'Fleet/Fleet/AxClass/FleetCar.xml': '<AxClass><Name>FleetCar</Name></AxClass>',
  })
  const { page } = await startApplication({ aotRoot, withOnboarding: true })
  const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent)

  await page.waitForSelector('#ux6-whatsnew-overlay ::-p-text(Open AOT Folder)')
  // Closes What's New, which the tour waits for.
  await page.keyboard.press('Escape')
  await page.waitForSelector('.tour-card')
  // The third step is about tabs, and none is open.
  for (const step of [1, 2, 4, 5]) {
    // The footer's text is that of its progress and two buttons run together, as in "1 of
    // 5SkipNext" and finally "5 of 5SkipDone".
    expect(await textOf('.tour-card-footer')).toBe(`${step} of 5Skip${step < 5 ? 'Next' : 'Done'}`)
    await pause(page)
    // Enter presses Next, which has had the focus since the tour began.
    await page.keyboard.press('Enter')
  }
  // The tour opened the bottom panel for its fourth step and must hide it again at the end.
  await page.waitForSelector('#dock-bottom', { hidden: true })
  expect(await page.evaluate(() => window.tarnForge.firstRun.tourStatus())).toBe('done')
  expect(await page.evaluate(() => window.tarnForge.whatsNew.pending())).toMatchObject({ pending: false })

  await page.waitForSelector('#status-aot.ok')
  await page.click('#welcome-tab input')
  await page.click('#welcome-tab ::-p-text(Quick Open)')
  await page.keyboard.type('FleetCar')
  await page.locator('[role=option] ::-p-text(FleetCar)').click()
  await page.waitForSelector('#welcome-tab', { hidden: true })

  // The check box was cleared, so the page doesn't come back with the empty editor area.
  await page.evaluate(() => window.tarnForge.menuRelay('menu:file-close-editor'))
  await expect.poll(() => textOf('#editor-tabs')).toBe('')
  // The page is still in the document, but hidden.
  expect(await page.$('#welcome-tab[hidden]')).not.toBeNull()
})
