import { runProcess } from '@tarn-forge/process-runner'
import { createSecretMask } from './secret-mask'

export interface ToolRunResult {
  ok: boolean
  /** "exit code <n>", or why the tool could not be started. */
  detail: string
  /** Both output streams, in order of arrival. */
  out: string
}

interface ToolRunOptions {
  signal: AbortSignal
  onOutput(text: string): void
  /** Masked in the output: a tool may echo its arguments when it fails. */
  secret?: string
}

/** Without the limit, a probe that hangs would block every later deploy. */
const PROBE_TIMEOUT_MS = 120_000

/** Never rejects, and has no time limit. */
export async function runTool(
  program: string,
  args: string[],
  { signal, onOutput, secret }: ToolRunOptions,
): Promise<ToolRunResult> {
  let out = ''
  const createMask = () =>
    createSecretMask(secret, (text) => {
      out += text
      onOutput(text)
    })
  const masks = { stdout: createMask(), stderr: createMask() }
  const { outcome, exitCode, reason } = await runProcess(program, args, {
    signal,
    onOutput: (text, stream) => masks[stream].write(text),
  })
  masks.stdout.end()
  masks.stderr.end()
  return { ok: exitCode === 0, detail: outcome === 'not-started' ? reason : `exit code ${exitCode}`, out }
}

/** Runs a probe without showing its output. `code` is -1 if it could not be started. */
export async function runQuiet(
  program: string,
  args: string[],
  signal?: AbortSignal,
): Promise<{ code: number; out: string }> {
  const { exitCode, stdout, stderr } = await runProcess(program, args, {
    signal,
    timeoutMs: PROBE_TIMEOUT_MS,
  })
  return { code: exitCode, out: stdout + stderr }
}
