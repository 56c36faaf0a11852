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
  onOutput(text: string): void
  /** Masked in the output: a tool may echo its arguments when it fails. */
  secret?: string
}

/** No cancel reaches a probe, so one that hangs would block every later deploy. */
const PROBE_TIMEOUT_MS = 120_000

/** Runs the tools of one operation, one after another. Each operation has its own, so a cancel kills no other's tool. */
export function createToolRunner() {
  let latest: AbortController | undefined

  return {
    /** Never rejects, and has no time limit. */
    async run(program: string, args: string[], { onOutput, secret }: ToolRunOptions): Promise<ToolRunResult> {
      latest = new AbortController()
      let out = ''
      const createMask = () =>
        createSecretMask(secret, (text) => {
          out += text
          onOutput(text)
        })
      const masks = { stdout: createMask(), stderr: createMask() }
      const { outcome, exitCode, reason } = await runProcess(program, args, {
        signal: latest.signal,
        onOutput: (text, stream) => masks[stream].write(text),
      })
      masks.stdout.end()
      masks.stderr.end()
      return { ok: exitCode === 0, detail: outcome === 'not-started' ? reason : `exit code ${exitCode}`, out }
    },
    /** Kills the tool that is running now, if any. Later ones are not affected. */
    kill: () => latest?.abort(),
  }
}

/** Runs a probe without showing its output. `code` is -1 if it could not be started. */
export async function runQuiet(program: string, args: string[]): Promise<{ code: number; out: string }> {
  const { exitCode, stdout, stderr } = await runProcess(program, args, { timeoutMs: PROBE_TIMEOUT_MS })
  return { code: exitCode, out: stdout + stderr }
}
