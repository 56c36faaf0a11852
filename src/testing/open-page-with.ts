import puppeteer, { type Page } from 'puppeteer-core'
import { afterAll, inject } from 'vitest'
import type {} from './fake-bridge'
import type {} from './shared-browser'
import { openTestPage, VIEWPORT } from './test-pages'

/** Opens the page for a test file, with the exports of these modules of `src` as globals. */
export async function openPageWith(...modules: string[]): Promise<Page> {
  const browser = await puppeteer.connect({ browserWSEndpoint: inject('browser'), defaultViewport: VIEWPORT })
  const page = await openTestPage(browser, inject('pageAddress'), modules)
  afterAll(async () => {
    await page.browserContext().close()
    await browser.disconnect()
  })
  return page
}
