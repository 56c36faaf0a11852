import type { SelfTestContext } from './context'
import type { OnboardingProbes } from './records/onboarding'
import { probeRunner } from './run-probe'
import { reportingErrors } from './verdict'

/** With a new data folder, What's New and the tour cover the window and hold the focus. Closes them as a user would. */
export function dismissOnboarding({ window }: SelfTestContext): Promise<void> {
  return reportingErrors('onboarding', async () => {
    const { dismissed } = await probeRunner<OnboardingProbes>(window)('dismissOnboarding')
    if (!dismissed) throw new Error("What's New or the tour could not be dismissed")
  })
}
