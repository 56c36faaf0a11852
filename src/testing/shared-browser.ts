import type { TestProject } from 'vitest/node'
import { startTestPages } from './test-pages'

declare module 'vitest' {
  export interface ProvidedContext {
    browser: string
    pageAddress: string
  }
}

/** Before the first `*.page.test.ts`: starting a browser takes longer than most of these files. */
export async function setup(project: TestProject): Promise<() => Promise<unknown>> {
  const { browser, address, close } = await startTestPages()
  project.provide('browser', browser.wsEndpoint())
  project.provide('pageAddress', address)
  return close
}
