import { defineConfig } from 'vitest/config'

const tests = '{host,src,language-server,packages,scripts}/**/*'
/** A browser that starts while seven others do takes its time. */
const patience = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 10_000 } } }
/** Keys and clicks come faster than any person's, and now and then a busy machine has not drawn their target yet. */
const inBrowser = { ...patience, retry: 2 }

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'units',
          include: [`${tests}.test.ts`],
          exclude: [`${tests}.{page,window}.test.ts`],
          ...patience,
        },
      },
      {
        // Parts of the workbench, each test file in a page of its own.
        test: {
          name: 'page',
          include: [`${tests}.page.test.ts`],
          globalSetup: 'src/testing/shared-browser.ts',
          ...inBrowser,
        },
      },
      {
        // The built application in its real window.
        test: {
          name: 'window',
          include: [`${tests}.window.test.ts`],
          globalSetup: 'scripts/build-once.mjs',
          ...inBrowser,
          // Each test file has a browser of its own; more at once only take turns.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
