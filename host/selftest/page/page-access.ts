import type {} from '../../../src/bridge'
import type {} from '../../../src/main/self-test-hook'

const POLL_INTERVAL_MS = 200
/** How much longer than its usual pause a step may take on a busy machine. */
const SETTLE_TIMEOUT_MS = 10_000

export const sleep = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Polls until the condition gives a truthy value and returns it. Returns null after the timeout. */
export async function waitFor<T>(condition: () => T | Promise<T>, timeoutMs: number) {
  const deadline = performance.now() + timeoutMs
  for (;;) {
    const value = await condition()
    if (value) return value
    if (performance.now() >= deadline) return null
    await sleep(POLL_INTERVAL_MS)
  }
}

/** Pauses, then polls until the condition gives a truthy value. Returns that value, or null after a timeout. */
export async function settle<T>(pauseMs: number, condition: () => T | Promise<T>) {
  await sleep(pauseMs)
  return waitFor(condition, SETTLE_TIMEOUT_MS)
}

/** Returns the objects that the page publishes in self-test mode. */
export function hook() {
  if (!window.__xppSelfTest) throw new Error('the page has no self-test hook')
  return window.__xppSelfTest
}

export const byId = <E extends HTMLElement = HTMLElement>(id: string) =>
  document.getElementById(id) as E | null

export const queryAll = <E extends HTMLElement = HTMLElement>(
  selector: string,
  within: ParentNode = document,
) => [...within.querySelectorAll<E>(selector)]

/** Sets a control's value and raises the events that typing or choosing would. */
export function fill(
  control: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement,
  value: string,
): void {
  control.value = value
  for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
}
