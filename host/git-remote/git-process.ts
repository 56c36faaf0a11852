import { existsSync } from 'node:fs'
import { devNull } from 'node:os'
import { createDebounce } from '@tarn-forge/common/debounce'
import { findProgram, runProcess } from '@tarn-forge/process-runner'
import { createRedactingStream, redactUrls, withoutProgress } from './git-output'

export interface GitRunResult {
  /** -1 when git did not start or was killed. */
  code: number
  stdout: string
  stderr: string
}

const GIT_CANDIDATES = [
  'C:\\Program Files\\Git\\cmd\\git.exe',
  'C:\\Program Files\\Git\\bin\\git.exe',
  'C:\\Program Files (x86)\\Git\\cmd\\git.exe',
]

/**
 * Git must fail instead of prompting, and write English because failures are classified by their text. On Windows, ssh
 * would ask for a passphrase or about an unknown host in a hidden console, so it may only use the user's askpass program.
 */
export const GIT_ENV = {
  GIT_TERMINAL_PROMPT: '0',
  GCM_INTERACTIVE: 'never',
  SSH_ASKPASS_REQUIRE: 'force',
  LANGUAGE: 'en',
}

/**
 * Queries run without a click, in folders from anywhere, and a repository's settings can name programs. These options
 * override all settings that make a query start one: to verify signatures, to look for changed files, as a hook, or to
 * fetch the missing objects of a partial clone. Git before 2.45 doesn't know GIT_NO_LAZY_FETCH, but finds no protocol.
 */
const QUERY_OPTIONS = [
  '--no-pager',
  ...['log.showSignature=false', 'core.fsmonitor=false', `core.hooksPath=${devNull}`].flatMap((setting) => [
    '-c',
    setting,
  ]),
]
export const NO_DOWNLOAD_ENV = { GIT_NO_LAZY_FETCH: '1', GIT_ALLOW_PROTOCOL: 'none' }
const QUERY_ENV = { ...NO_DOWNLOAD_ENV, GIT_OPTIONAL_LOCKS: '0' }

export function resolveGitExe(): string | null {
  if (process.platform !== 'win32') return findProgram('git') ?? null
  return findProgram('git.exe') ?? GIT_CANDIDATES.find(existsSync) ?? null
}

/** Runs a command that only reads the repository. Nothing that the repository's settings name is started. */
export function runGitQuery(gitExe: string, args: string[], silenceMs: number): Promise<GitRunResult> {
  return runGit(gitExe, [...QUERY_OPTIONS, ...args], silenceMs, undefined, QUERY_ENV)
}

/**
 * Runs git and never rejects. It is killed once it has written nothing for `silenceMs`, however long it takes
 * altogether. URLs in its output, streamed or returned, carry no credentials. Progress is only streamed.
 */
export async function runGit(
  gitExe: string,
  args: string[],
  silenceMs: number,
  onOutput: (text: string) => void = () => {},
  env: NodeJS.ProcessEnv = {},
): Promise<GitRunResult> {
  const streams = { stdout: createRedactingStream(onOutput), stderr: createRedactingStream(onOutput) }
  const silence = new AbortController()
  const watchdog = createDebounce(() => silence.abort(), silenceMs)
  watchdog.schedule()
  const { outcome, exitCode, reason, stdout, stderr } = await runProcess(gitExe, args, {
    env: { ...GIT_ENV, ...env },
    signal: silence.signal,
    onOutput(text, stream) {
      watchdog.schedule()
      streams[stream].write(text)
    },
  })
  watchdog.cancel()
  streams.stdout.end()
  streams.stderr.end()
  const messages = withoutProgress(redactUrls(stderr))
  let note = ''
  if (outcome === 'cancelled')
    note = `\n[git-remote] timed out after ${Math.round(silenceMs / 1000)}s — killed`
  else if (outcome !== 'exited') note = `${messages && '\n'}${reason}`
  return { code: exitCode, stdout: redactUrls(stdout), stderr: messages + note }
}
