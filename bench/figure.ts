/** One measured figure, and beside it the limit that the same machine set in the same run. */
export interface Figure {
  name: string
  /** What was measured, in `unit`. */
  value: number
  unit: 'ms' | 'MB/s' | 'MB'
  /** The yardstick measured in the same run, in the same unit; none for an absolute aim. */
  limit?: { name: string; value: number }
  /** At most this many times the limit, or at most this value where there is no limit (at least, for MB/s). */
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
