import { afterAll, onTestFinished, TestRunner } from 'vitest'

/** Runs at the end of the test that asks for it; outside of a test, at the end of the file. The newest comes first. */
export function onTeardown(undo: () => unknown): void {
  const run = async () => void (await undo())
  if (TestRunner.getCurrentTest()) onTestFinished(run)
  else afterAll(run)
}
