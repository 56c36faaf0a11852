import type { Readable, Writable } from 'node:stream'
import { createEmitter } from '@tarn-forge/common/emitter'
import { parseJson } from '@tarn-forge/common/parse-json'

/** The Debug Adapter Protocol's framing over a pair of streams. It skips bad frames and never throws. */
export interface DapTransport {
  /** Receives each parsed body, whatever its shape. */
  onMessage(listener: (message: unknown) => void): () => void
  /** Fires once, when the input ends or the output breaks; never after `dispose`. */
  onClose(listener: () => void): () => void
  /** Returns the message's sequence number, or 0 if nothing was written. */
  send(message: object): number
  /** Stops sending and delivering. The input is still drained, so that its writer doesn't block. */
  dispose(): void
}

const SEPARATOR = '\r\n\r\n'
/** What precedes it without a separator is text that the adapter printed, and may be of any length. */
const MAX_HEADER_LENGTH = 4096
const LOGGED_HEADER_LENGTH = 120

export function createDapTransport(
  input: Readable,
  output: Writable,
  log: (line: string) => void,
): DapTransport {
  const messages = createEmitter<[message: unknown]>()
  const closed = createEmitter<[]>()
  let state: 'open' | 'closed' | 'disposed' = 'open'
  let seq = 0
  /** The unconsumed bytes. The chunks of a body are joined only once, when it is complete. */
  let chunks: Buffer[] = []
  let bufferedBytes = 0
  /** The declared length of the body that comes next; undefined while reading headers. */
  let bodyLength: number | undefined
  /** Text with blank lines looks like thousands of bad headers; only the first one in a row is logged. */
  let isSkipping = false

  input.on('data', (chunk: Buffer) => {
    if (state === 'disposed') return
    chunks.push(chunk)
    bufferedBytes += chunk.length
    drain()
  })
  input.on('end', fireClose).on('close', fireClose)
  output.on('error', fireClose)

  return {
    onMessage: messages.on,
    onClose: closed.on,
    send(message) {
      if (state !== 'open' || !output.writable) return 0
      try {
        const body = JSON.stringify({ ...message, seq: ++seq })
        output.write(`Content-Length: ${Buffer.byteLength(body)}${SEPARATOR}${body}`)
        return seq
      } catch {
        return 0
      }
    },
    dispose() {
      state = 'disposed'
      keep(Buffer.alloc(0))
    },
  }

  function drain() {
    while (state !== 'disposed' && bufferedBytes >= (bodyLength ?? SEPARATOR.length)) {
      const bytes = chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks, bufferedBytes)
      if (bodyLength === undefined) {
        const headerEnd = bytes.indexOf(SEPARATOR)
        if (headerEnd < 0) return keep(bytes.subarray(-MAX_HEADER_LENGTH))
        keep(bytes.subarray(headerEnd + SEPARATOR.length))
        bodyLength = declaredLength(bytes.toString('ascii', 0, headerEnd))
      } else {
        const body = bytes.subarray(0, bodyLength)
        keep(bytes.subarray(bodyLength))
        bodyLength = undefined
        deliver(body)
      }
    }
  }

  function keep(bytes: Buffer) {
    chunks = bytes.length > 0 ? [bytes] : []
    bufferedBytes = bytes.length
  }

  function declaredLength(headers: string) {
    // Plain text that the adapter printed may precede the header, and may mention a length, too.
    const digits = [...headers.matchAll(/Content-Length:\s*(\d+)\s*$/gim)].at(-1)?.[1]
    if (digits === undefined && !isSkipping)
      log(`[dap] malformed frame headers: ${headers.slice(0, LOGGED_HEADER_LENGTH)}`)
    isSkipping = digits === undefined
    return digits === undefined ? undefined : Number(digits)
  }

  function deliver(body: Buffer) {
    const message = parseJson(body.toString())
    if (message === undefined) log(`[dap] unparseable message body (${body.length} bytes) — skipped`)
    else messages.emit(message)
  }

  function fireClose() {
    if (state !== 'open') return
    state = 'closed'
    closed.emit()
  }
}
