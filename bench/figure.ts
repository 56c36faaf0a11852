import { monitorEventLoopDelay } from 'node:perf_hooks'

/** A benchmark result with its target and, optionally, a baseline measured in the same run. */
export interface Figure {
  name: string
  /** What was measured, in `unit`. */
  value: number
  unit: 'ms' | 'MB/s' | 'MB'
  /** A reference measurement from the same run, in the same unit. Absent when the target is absolute. */
  baseline?: { name: string; value: number }
  /** The maximum ratio to the baseline, or the maximum value without a baseline. For MB/s it is a minimum. */
  aim: number
}

interface BenchOptions {
  /** How many element files the generated metadata folder holds. */
  files: number
}

/** Every `bench/<name>.bench.ts` exports one of these as `measure`. */
export type Measure = (options: BenchOptions) => Promise<Figure[]>

export function median(values: number[]): number {
  return percentile(values, 50)
}

export function percentile(values: number[], percent: number): number {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * percent) / 100))] ?? Number.NaN
}

/** Milliseconds that `work` takes. */
export async function time(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** The median of `runs` after one run to warm up. */
export async function medianTime(work: () => unknown, runs = 5): Promise<number> {
  await work()
  const times: number[] = []
  for (let run = 0; run < runs; run++) {
    times.push(await time(work))
  }
  return median(times)
}

/** Returns each function's fastest run in milliseconds. Runs alternate, so that load spikes affect all alike. */
export async function fastestTimes(...works: (() => unknown)[]): Promise<number[]> {
  const fastest = works.map(() => Number.POSITIVE_INFINITY)
  for (let run = 0; run < 25; run++) {
    for (const [index, work] of works.entries()) {
      fastest[index] = Math.min(fastest[index]!, await time(work))
    }
  }
  return fastest
}

/** How long `work` blocks the event loop at most, in milliseconds: the median of five runs. */
export async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  const blocks: number[] = []
  for (let run = 0; run < 5; run++) {
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    await work()
    delays.disable()
    blocks.push(delays.max / 1e6)
  }
  return median(blocks)
}
