import { showToast } from '../toast/toast'

const SIGN_IN_FAILURE =
  /terminal prompts disabled|user interactivity has been disabled|authentication failed|could not read (username|password)|permission denied \(|host key verification failed/i

/** Returns what the user can do if git could not sign in, since here it may not ask; otherwise "". */
export function signInHint(stderr: string | null): string {
  return stderr && SIGN_IN_FAILURE.test(stderr)
    ? 'git could not sign in — run "git fetch" once in the terminal, where it can ask for your account'
    : ''
}

/** Announces a failed remote operation whose panel may be hidden. `stderr` is git's output. */
export function announceRemoteFailure(summary: string, stderr: string | null): void {
  // Git's hints name commands for the terminal, at length.
  const reason = stderr?.replace(/^hint:.*\n?/gm, '').trim()
  const text = reason ? `${summary}: ${reason}` : summary
  showToast([text, signInHint(stderr)].filter(Boolean).join('\n'), 'error')
}
