import { setTimeout as delay } from 'node:timers/promises'

interface LaunchSteps {
  /** Resolves on the adapter's "initialized" event. */
  initialized: Promise<unknown>
  sendBreakpoints(): Promise<void>
  /** Never rejects; resolves at once if the session has ended. */
  request(command: 'launch' | 'configurationDone'): Promise<unknown>
}

/** An adapter that needs no program to be ready sends "initialized" right after the handshake. */
const EARLY_INITIALIZED_WAIT_MS = 200
/** Some adapters send "initialized" just after the response to "launch"; the wait is for those that never do. */
const LATE_INITIALIZED_WAIT_MS = 1000

/**
 * Sends the breakpoints, "launch" and "configurationDone". An adapter ignores or refuses breakpoints until it has
 * sent "initialized", for which it may need "launch" first. It may respond to "launch" only after
 * "configurationDone".
 */
export async function launchDebuggee({ initialized, sendBreakpoints, request }: LaunchSteps): Promise<void> {
  const isReady = await Promise.race([initialized.then(() => true), delay(EARLY_INITIALIZED_WAIT_MS, false)])
  if (isReady) await sendBreakpoints()
  const launched = request('launch')
  if (!isReady) {
    await Promise.race([initialized, launched.then(() => delay(LATE_INITIALIZED_WAIT_MS))])
    await sendBreakpoints()
  }
  await request('configurationDone')
}
