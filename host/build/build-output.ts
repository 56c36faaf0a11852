import { createOutputBatcher } from '@tarn-forge/common/output-batcher'
import type { BuildOutputChunk } from './channels'

const HEARTBEAT_INTERVAL_MS = 30_000

export type BuildOutput = ReturnType<typeof createBuildOutput>

/** The build's output stream. Tool output is batched; everything arrives in the order it was written. */
export function createBuildOutput(push: (chunk: BuildOutputChunk) => void, logLine: (line: string) => void) {
  const toolOutput = createOutputBatcher((text) => {
    push({ text, heartbeat: false })
    logLine(text.trimEnd())
  })

  function write(text: string, heartbeat = false) {
    toolOutput.flush()
    push({ text, heartbeat })
  }

  const line = (text: string) => write(`\n${framed(text)}\n`)

  return {
    /** Writes a tool's output, which also goes to the log. */
    tool: toolOutput.write,
    /** Sends the batched output now, so that it arrives before a message on another channel. */
    flush: toolOutput.flush,
    /** Writes a status line. */
    line,
    /** Writes a status line and logs it, or `logText` in its place. */
    loggedLine(text: string, logText = framed(text)) {
      line(text)
      logLine(logText)
    },
    /**
     * Tools can be silent for minutes, so this writes regularly that the work is still running, until the returned
     * function is called.
     */
    startHeartbeat(what: () => string): () => void {
      const startedAt = Date.now()
      const timer = setInterval(() => {
        write(`... ${what()} (${Math.round((Date.now() - startedAt) / 1000)}s)\n`, true)
      }, HEARTBEAT_INTERVAL_MS)
      return () => clearInterval(timer)
    },
  }
}

/** Sets a status line apart from the tools' output. */
export function framed(text: string): string {
  return `--- ${text} ---`
}
