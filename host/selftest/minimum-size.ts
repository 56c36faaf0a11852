/*
 * Runs a measurement in a window shrunk to the smallest size and then restores the former size,
 * with a pause after each resize for the page to settle.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { ShellWindow } from '../shell/desktop-shell'

export const MINIMUM_WIDTH = 800
const MINIMUM_HEIGHT = 600

/** Shrinks the window while `measure` runs. */
export async function atMinimumSize<T>(window: ShellWindow, measure: () => Promise<T>): Promise<T> {
  // Read before the resize, as the old size is needed to restore the window.
  const { width, height } = window.size
  window.resize(MINIMUM_WIDTH, MINIMUM_HEIGHT)
  try {
    await sleep(500)
    // The await is essential: without it the finally block would restore the size while the
    // measurement is still running.
    return await measure()
  } finally {
    window.resize(width, height)
    await sleep(300)
  }
}
