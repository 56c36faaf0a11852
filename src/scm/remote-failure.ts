import { showToast } from '../toast/toast'

/** Announces a failed remote operation whose panel may be hidden. `stderr` is git's output. */
export function announceRemoteFailure(summary: string, stderr: string | null): void {
  // Git's hints name commands for the terminal, at length.
  const reason = stderr?.replace(/^hint:.*\n?/gm, '').trim()
  showToast(reason ? `${summary}: ${reason}` : summary, 'error')
}
