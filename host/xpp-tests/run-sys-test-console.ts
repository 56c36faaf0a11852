import { dirname } from 'node:path'
import { createLineSplitter, decodeOutput, startProcess } from '@tarn-forge/process-runner'

interface TestRunnerOptions {
  exePath: string
  classes: string[]
  resultsXmlPath: string
  timeoutMs: number
  signal: AbortSignal
  /** Receives both output streams as they arrive. */
  onOutput(text: string): void
  /** Receives every complete line of either stream. */
  onLine(line: string): void
}

export interface TestRunnerResult {
  /** 0: no test failed. 2: a test failed. -1: killed or not started. Anything else: the runner itself failed. */
  exitCode: number
  timedOut: boolean
  durationMs: number
  /** The end of standard error, followed by the reason if the process didn't start or was killed from outside. */
  stderrTail: string
}

const STDERR_TAIL_LENGTH = 2000

/** Runs the test classes. It never rejects; a cancel or the timeout kills the whole process tree. */
export async function runSysTestConsole(options: TestRunnerOptions): Promise<TestRunnerResult> {
  const { exePath, classes, resultsXmlPath, timeoutMs, signal, onOutput, onLine } = options
  const startedAt = performance.now()
  // Without /unattended the runner waits for a key press, and crashes because its input is redirected.
  const args = [`/test:${classes.join(',')}`, `/xml:${resultsXmlPath}`, '/unattended']
  const child = startProcess(exePath, args, { cwd: dirname(exePath), timeoutMs, signal })
  child.stdin.end()

  let stderrTail = ''
  const appendToTail = (text: string) => {
    stderrTail = (stderrTail + text).slice(-STDERR_TAIL_LENGTH)
  }
  for (const stream of [child.stdout, child.stderr]) {
    const splitLines = createLineSplitter(onLine)
    decodeOutput(stream, (text) => {
      onOutput(text)
      splitLines(text)
      if (stream === child.stderr) appendToTail(text)
    })
  }

  const { outcome, exitCode, reason } = await child.finished
  if (outcome === 'not-started' || outcome === 'signalled') appendToTail(`\n${reason}`)
  const durationMs = Math.round(performance.now() - startedAt)
  return { exitCode, timedOut: outcome === 'timed-out', durationMs, stderrTail }
}
