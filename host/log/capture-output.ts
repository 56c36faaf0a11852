import type { WriteStream } from 'node:tty'

type Output = Pick<WriteStream, 'write' | 'on'> & { isTTY?: boolean }

/**
 * Passes everything that is written to the stream to `record` as well. Nothing reaches a terminal: it can be stopped at
 * any time, on Windows by a click into it, and the write would block this thread until a key is pressed.
 */
export function captureOutput(stream: Output, record: (text: string) => void): void {
  // The program that started the application may be gone. Reporting that would write to it again, without an end.
  stream.on('error', () => {})
  const { write } = stream
  let isRecording = false
  stream.write = (chunk: Uint8Array | string, ...rest: unknown[]) => {
    // What `record` itself prints, because the log file can't be written, is only printed.
    if (!isRecording) {
      isRecording = true
      const text = typeof chunk === 'string' ? chunk : Buffer.from(chunk).toString()
      if (text.trim() !== '') record(text.trimEnd())
      isRecording = false
    }
    if (!stream.isTTY) return Reflect.apply(write, stream, [chunk, ...rest])
    const written = rest.find((argument) => typeof argument === 'function')
    if (written) queueMicrotask(() => written())
    return true
  }
}
