export interface OnboardingProbes {
  /** Closes What's New and skips the tour, if they are due. */
  dismissOnboarding(): { dismissed: boolean }
}
