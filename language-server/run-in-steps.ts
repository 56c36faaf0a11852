import { setImmediate } from 'node:timers/promises'
import type { Steps } from '@tarn-forge/metadata-index/steps'

/** How long a search keeps other requests waiting, unless a single step takes longer. Two searches can run at once. */
const MAX_BLOCK_MS = 20
/** The connection handles one message in each turn of the event loop. An editor sends dozens at once. */
const TURNS_BETWEEN = 30

/** Lets other requests pass while it runs the steps. Returns undefined if `shouldStop` ends it between two of them. */
export async function runInSteps<T>(steps: Steps<T>, shouldStop: () => boolean): Promise<T | undefined> {
  for (;;) {
    const end = performance.now() + MAX_BLOCK_MS
    let step = steps.next()
    while (!step.done && performance.now() < end) step = steps.next()
    if (step.done) return step.value
    for (let turn = 0; turn < TURNS_BETWEEN; turn++) await setImmediate()
    if (shouldStop()) return undefined
  }
}
