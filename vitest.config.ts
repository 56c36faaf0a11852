import { defineConfig } from 'vitest/config'

const tests = '{host,src,language-server,packages,scripts}/**/*'

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'units', include: [`${tests}.test.ts`], exclude: [`${tests}.window.test.ts`] } },
      {
        // The built application in its real window.
        test: {
          name: 'window',
          include: [`${tests}.window.test.ts`],
          globalSetup: 'scripts/build-once.mjs',
          testTimeout: 60_000,
          hookTimeout: 60_000,
          // Each test file has a browser of its own; more at once only take turns.
          maxWorkers: 3,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
