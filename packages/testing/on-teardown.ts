import { afterAll, onTestFinished, TestRunner } from 'vitest'

/** Runs `cleanup` after the current test, or after the file when called outside a test. The newest runs first. */
export function onTeardown(cleanup: () => unknown): void {
  const run = async () => void (await cleanup())
  if (TestRunner.getCurrentTest()) onTestFinished(run)
  else afterAll(run)
}
