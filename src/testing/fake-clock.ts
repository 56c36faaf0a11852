import type { Page } from 'puppeteer-core'

declare global {
  var advanceFakeClock: (ms: number) => Promise<void>
}

/** Resolves after the page has run its pending promise callbacks, such as those of arranged bridge responses. */
export function settle(page: Page): Promise<void> {
  return page.evaluate(() => new Promise<void>((resolve) => setTimeout(resolve)))
}

/**
 * Makes the page's `setTimeout` delays elapse only through `advanceClock`, until the page is reloaded.
 * Timeouts without a delay still run by themselves.
 */
export function installFakeClock(page: Page): Promise<void> {
  return page.evaluate(() => {
    const realSetTimeout = window.setTimeout.bind(window)
    const realClearTimeout = window.clearTimeout.bind(window)
    const timers = new Map<number, { due: number; run(): void }>()
    let now = 0
    // Negative ids can't collide with those of real timers.
    let lastId = 0

    Object.assign(window, {
      setTimeout(callback: (...args: unknown[]) => void, delay = 0, ...args: unknown[]) {
        if (delay <= 0) return realSetTimeout(callback, 0, ...args)
        timers.set(--lastId, { due: now + delay, run: () => callback(...args) })
        return lastId
      },
      clearTimeout(id: number) {
        if (!timers.delete(id)) realClearTimeout(id)
      },
    })

    window.advanceFakeClock = async (ms) => {
      const end = now + ms
      for (;;) {
        await new Promise((resolve) => realSetTimeout(resolve))
        const [next] = [...timers].filter(([, { due }]) => due <= end).sort(([, a], [, b]) => a.due - b.due)
        if (!next) break
        const [id, { due, run }] = next
        timers.delete(id)
        now = due
        run()
      }
      now = end
    }
  })
}

/** Runs the timeouts that become due within `ms` in order, letting the page settle after each one. */
export function advanceClock(page: Page, ms: number): Promise<void> {
  return page.evaluate((ms) => advanceFakeClock(ms), ms)
}
