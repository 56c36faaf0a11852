import { decodeOutput } from './decode-output'
import { type ProcessExit, type StartOptions, startProcess } from './start-process'

export interface RunOptions extends StartOptions {
  /** Written to standard input, which is then closed. Without it the input is empty. */
  input?: string | Uint8Array
  /** Receives the id of the process once it has started. */
  onStart?(pid: number): void
  /** Receives output as it arrives. Characters are never split, but lines may be: see `createLineSplitter`. */
  onOutput?(text: string, stream: 'stdout' | 'stderr'): void
}

export interface ProcessResult extends ProcessExit {
  stdout: string
  stderr: string
}

/** Runs a program to its end and collects its output as text. It never rejects: check `exitCode` or `outcome`. */
export async function runProcess(
  program: string,
  args: readonly string[],
  { input, onStart, onOutput, ...options }: RunOptions = {},
): Promise<ProcessResult> {
  const child = startProcess(program, args, options)
  if (child.pid !== undefined) onStart?.(child.pid)
  const output = { stdout: '', stderr: '' }
  for (const stream of ['stdout', 'stderr'] as const) {
    decodeOutput(child[stream], (text) => {
      output[stream] += text
      onOutput?.(text, stream)
    })
  }
  child.stdin.end(input)
  return { ...(await child.finished), ...output }
}
