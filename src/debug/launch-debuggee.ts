import type { DebugRequestResult } from '../../host/debug/channels'

interface LaunchSteps {
  /** Resolves on the adapter's "initialized" event, which may come before or after "launch", or never. */
  initialized: Promise<void>
  /** The files that have breakpoints. */
  files(): string[]
  sendBreakpoints(uri: string): Promise<void>
  request(command: 'launch' | 'configurationDone'): Promise<DebugRequestResult>
  isSessionOpen(): boolean
  onLaunchFailure(reason: string): void
}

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

  async function sendAllBreakpoints() {
    for (const uri of steps.files()) {
      if (!steps.isSessionOpen()) return
      await steps.sendBreakpoints(uri)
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
  if (isInitialized) await configured
  if (!hasLaunchFailed && steps.isSessionOpen()) await steps.request('configurationDone')
  await launched
}
