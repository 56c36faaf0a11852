import { setImmediate as nextTurn } from 'node:timers/promises'

/** A synchronous scan that can pause after each folder entry. */
export type ScanSteps<T> = Generator<void, T>

const TIME_SLICE_MS = 4

/** Returns to the event loop every few milliseconds. */
export async function runInSlices<T>(steps: ScanSteps<T>): Promise<T> {
  let sliceStart = performance.now()
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return step.value
    if (performance.now() - sliceStart < TIME_SLICE_MS) continue
    await nextTurn()
    sliceStart = performance.now()
  }
}
