import type { Page } from 'puppeteer-core'
import { afterAll } from 'vitest'
import type {} from './fake-bridge'
import { startPage } from './start-page'

/** `startPage` for a test file: page and browser end with it. */
export async function openPageWith(...modules: string[]): Promise<Page> {
  const { page, close } = await startPage(...modules)
  afterAll(close)
  return page
}
