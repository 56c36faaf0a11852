import type { DebugRequestResult } from '../../host/debug/channels'

interface LaunchSteps {
  /** Resolves on the adapter's "initialized" event, which may come before or after "launch", or never. */
  initialized: Promise<void>
  /** The files that have breakpoints. */
  files(): string[]
  /** Resolves to the error, if any. */
  sendBreakpoints(uri: string): Promise<string | undefined>
  onBreakpointFailure(error: string): void
  request(command: 'launch' | 'configurationDone'): Promise<DebugRequestResult>
  isSessionOpen(): boolean
  onLaunchFailure(reason: string): void
}

/** Some adapters send "initialized" right after the response to "launch"; others never send it. */
const INITIALIZED_WAIT_MS = 1000

/**
 * Sends the breakpoints, "launch" and "configurationDone". Adapters differ in what they wait for: some respond to
 * "launch" only after "configurationDone", and some ignore breakpoints until they have sent "initialized".
 */
export async function launchDebuggee(steps: LaunchSteps): Promise<void> {
  let isInitialized = false
  let sentTooEarly = false
  let hasLaunchFailed = false
  const initialized = steps.initialized.then(() => {
    isInitialized = true
  })

  let failures: string[] = []

  async function sendAllBreakpoints() {
    failures = []
    for (const uri of steps.files()) {
      if (!steps.isSessionOpen()) return
      const failure = await steps.sendBreakpoints(uri)
      if (failure) failures.push(failure)
      sentTooEarly ||= !isInitialized
    }
  }

  await sendAllBreakpoints()
  if (!steps.isSessionOpen()) return
  const launched = steps.request('launch').then((result) => {
    hasLaunchFailed = !result.ok
    if (!result.ok) steps.onLaunchFailure(result.reason)
  })
  const configured = initialized.then(() => (sentTooEarly ? sendAllBreakpoints() : undefined))

  await Promise.race([launched, configured])
  if (!isInitialized && !hasLaunchFailed)
    await Promise.race([initialized, new Promise((resolve) => setTimeout(resolve, INITIALIZED_WAIT_MS))])
  if (isInitialized) await configured
  // An adapter that refuses breakpoints before "initialized" has accepted them by now.
  failures.forEach(steps.onBreakpointFailure)
  if (!hasLaunchFailed && steps.isSessionOpen()) await steps.request('configurationDone')
  await launched
}
