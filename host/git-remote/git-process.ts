import { existsSync } from 'node:fs'
import { findProgram, runProcess } from '@tarn-forge/process-runner'
import { createRedactingStream, redactUrls } from './git-output'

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
const GIT_ENV = {
  GIT_TERMINAL_PROMPT: '0',
  GCM_INTERACTIVE: 'never',
  SSH_ASKPASS_REQUIRE: 'force',
  LANGUAGE: 'en',
}

export function resolveGitExe(): string | null {
  if (process.platform !== 'win32') return findProgram('git') ?? null
  return findProgram('git.exe') ?? GIT_CANDIDATES.find(existsSync) ?? null
}

/** Runs git and never rejects. URLs in its output, streamed or returned, carry no credentials. */
export async function runGit(
  gitExe: string,
  args: string[],
  timeoutMs: number,
  onOutput: (text: string) => void = () => {},
): Promise<GitRunResult> {
  const streams = { stdout: createRedactingStream(onOutput), stderr: createRedactingStream(onOutput) }
  const { outcome, exitCode, reason, stdout, stderr } = await runProcess(gitExe, args, {
    env: GIT_ENV,
    timeoutMs,
    onOutput: (text, stream) => streams[stream].write(text),
  })
  streams.stdout.end()
  streams.stderr.end()
  let note = ''
  if (outcome === 'timed-out')
    note = `\n[git-remote] timed out after ${Math.round(timeoutMs / 1000)}s — killed`
  else if (outcome !== 'exited') note = `${stderr && '\n'}${reason}`
  return { code: exitCode, stdout: redactUrls(stdout), stderr: redactUrls(stderr) + note }
}
