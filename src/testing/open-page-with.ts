import puppeteer, { type Page } from 'puppeteer-core'
import { afterAll, beforeEach, inject } from 'vitest'
import type {} from './fake-bridge'
import { pause } from './pause'
import type {} from './shared-browser'
import { openTestPage, VIEWPORT } from './test-pages'

/** Opens the page for a test file, with the exports of these modules of `src` as globals. */
export async function openPageWith(...modules: string[]): Promise<Page> {
  const browser = await puppeteer.connect({ browserWSEndpoint: inject('browser'), defaultViewport: VIEWPORT })
  const page = await openTestPage(browser, inject('pageAddress'), modules)
  // The presses of one test don't belong to those of the former one.
  beforeEach(() => pause(page))
  afterAll(async () => {
    await page.browserContext().close()
    await browser.disconnect()
  })
  return page
}
