import type { QuitGuard } from './desktop-shell'

/**
 * Asks every guard whether the application may quit; false as soon as one refuses. While one window shows its question
 * the user can edit in the others or open new ones, so this repeats until no window has edits that it wasn't asked about.
 */
export async function confirmQuit(currentGuards: () => QuitGuard[]): Promise<boolean> {
  const confirmedStates = new Map<QuitGuard, string>()
  for (;;) {
    const current = await Promise.all(
      currentGuards().map(async (guard) => ({ guard, state: await guard.unsavedState() })),
    )
    const unconfirmed = current.find(({ guard, state }) => confirmedStates.get(guard) !== state)
    if (!unconfirmed) return true
    const { guard, state } = unconfirmed
    if (!(await guard.mayLeave())) return false
    // The state from before the question: an edit made since then must not count as confirmed.
    confirmedStates.set(guard, state)
  }
}
