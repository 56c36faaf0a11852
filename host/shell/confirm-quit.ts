import type { LeaveGuard } from './desktop-shell'

type Window = Pick<LeaveGuard, 'mayLeave' | 'unsavedState'>

/**
 * Asks every window whether it may close; false as soon as one refuses. While one window shows its question the user
 * can edit in the others or open new ones, so this repeats until no window has edits that it wasn't asked about.
 */
export async function confirmQuit(openWindows: () => Window[]): Promise<boolean> {
  const confirmedStates = new Map<Window, string>()
  for (;;) {
    const current = await Promise.all(
      openWindows().map(async (window) => ({ window, state: await window.unsavedState() })),
    )
    const unconfirmed = current.find(({ window, state }) => confirmedStates.get(window) !== state)
    if (!unconfirmed) return true
    const { window, state } = unconfirmed
    if (!(await window.mayLeave())) return false
    // The state from before the question: an edit made since then must not count as confirmed.
    confirmedStates.set(window, state)
  }
}
