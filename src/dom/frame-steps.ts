import { oncePerFrame } from './once-per-frame'

/** Leaves most of a frame to its layout and painting, and to input. */
const FRAME_BUDGET_MS = 8

const steps: (() => boolean)[] = []

const runSteps = oncePerFrame(() => {
  const start = performance.now()
  do {
    const step = steps.pop()
    if (step?.()) steps.push(step)
  } while (steps.length > 0 && performance.now() - start < FRAME_BUDGET_MS)
  if (steps.length > 0) runSteps()
})

/**
 * Runs long work in steps, as many per frame as there is time for. `step` returns whether more remains; its layout only
 * counts if it causes it itself. All callers share the time, and the latest comes first.
 */
export function runInFrames(step: () => boolean): void {
  steps.push(step)
  runSteps()
}
