import { readFileSync } from 'node:fs'
import { expect } from 'vitest'

/** Waits until none of the processes runs any more, and fails the test if one still does. */
export async function expectProcessGone(...pids: number[]): Promise<void> {
  expect(pids.length > 0 && pids.every((pid) => pid > 0), `invalid process ids: [${pids}]`).toBe(true)
  await expect.poll(() => pids.filter(isRunning), { message: 'processes still running' }).toEqual([])
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0)
    // In a container without an init process, a killed orphan remains as a zombie.
    return process.platform !== 'linux' || !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'))
  } catch {
    return false
  }
}
