import { defineConfig } from 'vitest/config'

const tests = '{host,src,language-server,packages,scripts}/**/*'
/** A browser that starts while seven others do takes its time. */
const patience = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 10_000 } } }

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
          ...patience,
        },
      },
      {
        // The built application in its real window.
        test: {
          name: 'window',
          include: [`${tests}.window.test.ts`],
          globalSetup: 'scripts/build-once.mjs',
          ...patience,
          // Each test file has a browser of its own; more at once only take turns.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
