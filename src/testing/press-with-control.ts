/*
 * Holds Control down around one key press, then releases it.
 */
import type { KeyInput, Page } from 'puppeteer-core'

export async function pressWithControl(page: Page, key: KeyInput) {
  await page.keyboard.down('Control')
  await page.keyboard.press(key)
  await page.keyboard.up('Control')
}
