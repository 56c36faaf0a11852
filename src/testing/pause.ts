import type { Page } from 'puppeteer-core'

/**
 * Makes the next press count as if the user had looked at the page first. Otherwise quick presses count only for what was
 * there before them. No time passes: a key that does nothing ends the series, too.
 */
export async function pause(page: Page): Promise<void> {
  await page.keyboard.press('F24')
}
