import { spawn } from 'node:child_process'
import { finished } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'

/** What can't be printed is dropped beyond this; the application's log file has every line. */
const MAX_WAITING_BYTES = 1024 * 1024
/** How long the end waits for the last lines. A stopped terminal prints them only when a key is pressed. */
const LAST_LINES_MS = 1_000

/**
 * Prints what the streams deliver, and reads them without ever waiting for the terminal. On Windows a click into the
 * console stops it until a key is pressed, and a program whose output nobody reads would stop with it. A process of its
 * own does the printing, because a write to a terminal blocks its process.
 */
export function printOutput(streams, printer = startPrinter()) {
  const { stdin } = printer
  const ended = new Promise((resolve) => printer.on('close', resolve))
  stdin.on('error', () => {}) // The terminal is gone.
  for (const stream of streams) {
    stream.on('data', (chunk) => {
      if (stdin.writable && stdin.writableLength < MAX_WAITING_BYTES) stdin.write(chunk)
    })
  }
  return {
    /** Call it when the program has exited. Resolves when its last lines are printed, or can't be. */
    async end() {
      const limit = setTimeout(() => printer.kill('SIGKILL'), LAST_LINES_MS)
      // A program that it has started may keep the streams open.
      await Promise.race([Promise.all(streams.map((stream) => finished(stream).catch(() => {}))), ended])
      stdin.end()
      await ended
      clearTimeout(limit)
    },
  }
}

function startPrinter() {
  return spawn(process.execPath, [fileURLToPath(import.meta.url)], { stdio: ['pipe', 'inherit', 'ignore'] })
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  // Ctrl+C reaches every process of the terminal. The application's last lines follow it.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {})
  process.stdin.pipe(process.stdout)
}
