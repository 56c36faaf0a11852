import { showToast } from '../toast/toast'

const ACCOUNT_NEEDED =
  /terminal prompts disabled|user interactivity has been disabled|authentication failed|could not read (username|password)/i

/**
 * Returns what the user can do if git could not sign in, since here it may not ask; otherwise "". `root` is the
 * repository's folder. For a changed host key, only ssh's own warning has the details.
 */
export function signInHint(stderr: string | null, root: string): string {
  const fetch = `run in the terminal: git -C "${root}" fetch`
  if (!stderr || /host identification has changed/i.test(stderr)) return ''
  if (/host key verification failed/i.test(stderr))
    return `ssh doesn't know this server yet — to check and accept its key, ${fetch}`
  if (/permission denied \(/i.test(stderr))
    return 'ssh could not sign in — if your key has a passphrase, run in the terminal: ssh-add'
  return ACCOUNT_NEEDED.test(stderr)
    ? `git could not sign in — so that it can ask for your account, ${fetch}`
    : ''
}

/** Announces a failed operation of the repository `root`, whose panel may be hidden. `stderr` is git's output. */
export function announceRemoteFailure(root: string, summary: string, stderr: string | null): void {
  // Git's hints name commands for the terminal, at length.
  const reason = stderr?.replace(/^hint:.*\n?/gm, '').trim()
  const text = reason ? `${summary}: ${reason}` : summary
  showToast([text, signInHint(stderr, root)].filter(Boolean).join('\n'), 'error')
}
