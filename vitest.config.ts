import { defineConfig } from 'vitest/config'

const tests = '{host,src,language-server,packages,scripts}/**/*'
/** Generous, because a browser starts slowly while other test files start theirs. */
const timeouts = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 10_000 } } }

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'units',
          include: [`${tests}.test.ts`],
          exclude: [`${tests}.{page,window,selftest}.test.ts`],
          ...timeouts,
        },
      },
      {
        // Parts of the workbench, each test file in a page of its own.
        test: {
          name: 'page',
          include: [`${tests}.page.test.ts`],
          globalSetup: 'src/testing/shared-browser.ts',
          ...timeouts,
        },
      },
      {
        // The built application in its real window.
        test: {
          name: 'window',
          include: [`${tests}.window.test.ts`],
          globalSetup: 'scripts/build-once.mjs',
          ...timeouts,
          // Each test file starts its own browser; more than this at once only compete for the CPU.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
      {
        // The application's own self-test. It has fixed sleeps, so it runs last and alone.
        test: {
          name: 'selftest',
          include: [`${tests}.selftest.test.ts`],
          globalSetup: 'scripts/build-once.mjs',
          ...timeouts,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
})
