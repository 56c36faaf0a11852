import type { RemoteCommit, RemoteFailureKind, RemoteOp } from './channels'

export const LOG_FORMAT = '--format=%h%x1f%s%x1f%an%x1f%aI'

/** The first match decides. */
const FAILURE_PATTERNS: [RegExp, RemoteFailureKind][] = [
  [/not a git repository/i, 'not-repo'],
  [/no upstream branch|no tracking information/i, 'no-upstream'],
  [/not possible to fast-?forward|diverging branches/i, 'diverged'],
  [/non-fast-forward|fetch first|stale info/i, 'rejected'],
  [/could not resolve host|connection timed out|failed to connect/i, 'error'],
  [/authentication failed|permission denied|terminal prompts disabled/i, 'error'],
]

export function classify(op: RemoteOp, stderr: string): RemoteFailureKind {
  if (op === 'pull' && /no upstream/i.test(stderr)) return 'no-upstream'
  const kind = FAILURE_PATTERNS.find(([pattern]) => pattern.test(stderr))?.[1]
  return kind ?? (op === 'pull' && /merge conflict/i.test(stderr) ? 'diverged' : 'error')
}

/** Parses the output of `git log` with `LOG_FORMAT`. */
export function parseLog(output: string): RemoteCommit[] {
  return nonEmptyLines(output).map((line) => {
    const [oid = '', message = '', author = '', date = ''] = line.split('\x1f')
    return { oid, message, author, date }
  })
}

export function nonEmptyLines(output: string): string[] {
  return output.split(/\r?\n/).filter((line) => line.trim() !== '')
}

/** Removes user name and password from a remote's address, which may have the form `user@host:path`. */
export function withoutUserInfo(address: string): string {
  return address.includes('://')
    ? address.replace(/:\/\/[^/]*@/, '://')
    : address.replace(/^[^:@]*@(?=.*:)/, '')
}

/** Removes user name and password from every URL in git's output. */
export function redactUrls(output: string): string {
  return output.replace(/:\/\/[^/\s\0]*@/g, '://')
}

/** What git writes only with `--progress`, in the form that remains of each line. */
const PROGRESS_LINE =
  /^(remote: )?([A-Z][\w ]+: +\d+(% \(\d+\/\d+\)|, done\.).*|Total \d+ \(delta .*|Delta compression using .*)$/

/** Leaves only the messages of git's output. */
export function withoutProgress(output: string): string {
  return output
    .split('\n')
    .map((line) => line.replace(/^.*\r(?=.)/s, ''))
    .filter((line) => !PROGRESS_LINE.test(line.trimEnd()))
    .join('\n')
}

/** Redacts a stream. The last word of a chunk is held back, since it may be the first half of a URL. */
export function createRedactingStream(emit: (text: string) => void) {
  let held = ''
  const release = (length: number) => {
    if (length > 0) emit(redactUrls(held.slice(0, length)))
    held = held.slice(length)
  }
  return {
    write(text: string) {
      held += text
      release(Math.max(...[' ', '\r', '\n'].map((space) => held.lastIndexOf(space))) + 1)
    },
    end: () => release(held.length),
  }
}
