import type { Probe } from '../probe-types'
import type { OnboardingProbes } from '../records/onboarding'
import { queryAll, waitFor } from './page-access'

const TIMEOUT_MS = 20_000

export const dismissOnboarding: Probe<OnboardingProbes['dismissOnboarding']> = async () => {
  const { whatsNew, firstRun } = window.tarnForge
  const dismissed = await waitFor(async () => {
    // The notes count as seen once their dialog is open, and the tour as done once it has been closed.
    const [notes, tour] = await Promise.all([whatsNew.pending(), firstRun.tourStatus()])
    for (const button of queryAll('#ux6-whatsnew-overlay .dialog-close, .tour-skip')) button.click()
    return !(notes.pending && notes.markdown !== null) && tour !== 'pending'
  }, TIMEOUT_MS)
  return { dismissed: dismissed === true }
}
