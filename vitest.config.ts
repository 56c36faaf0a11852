import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{host,src,language-server,packages,scripts}/**/*.test.ts'],
    testTimeout: 20_000,
    hookTimeout: 60_000,
  },
})
