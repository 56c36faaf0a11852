import type { TestProject } from 'vitest/node'
import { startTestPages } from './test-pages'

declare module 'vitest' {
  export interface ProvidedContext {
    browser: string
    pageAddress: string
  }
}

/** Starts one browser for all `*.page.test.ts` files, because starting it takes longer than most of them run. */
export async function setup(project: TestProject): Promise<() => Promise<unknown>> {
  const { browser, address, close } = await startTestPages()
  project.provide('browser', browser.wsEndpoint())
  project.provide('pageAddress', address)
  return close
}
