import type { ShellWindow } from './desktop-shell'

/** A page that doesn't respond for this long counts as hung. It can't show a question, so its window may close. */
const HANG_TIMEOUT_MS = 10_000

type Page = Pick<ShellWindow, 'run'>

const pendingPings = new WeakMap<Page, Promise<boolean>>()

/**
 * Whether the window's page responds. Rejects if the page goes away meanwhile. An unanswered ping is shared, so that a
 * hung page costs one timeout however often it is checked.
 */
export function isResponsive(window: Page): Promise<boolean> {
  const pending = pendingPings.get(window)
  if (pending) return pending
  const answer = window.run('true').then(() => true)
  const ping = Promise.race([
    answer.finally(() => pendingPings.delete(window)),
    new Promise<boolean>((resolve) => setTimeout(resolve, HANG_TIMEOUT_MS, false).unref()),
  ])
  pendingPings.set(window, ping)
  return ping
}
