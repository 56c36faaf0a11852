import { isUtf8 } from 'node:buffer'
import type { Readable } from 'node:stream'
import iconv, { type Encoding } from 'iconv-lite'
import { consoleEncoding } from './console-encoding'

const LINE_FEED = 0x0a

/**
 * Passes on the text that a program writes to a stream, without splitting characters. Tools write either UTF-8 or,
 * on Windows, the console's code page; a batch file can mix both, so each line is decoded on its own.
 */
export function decodeOutput(
  stream: Readable,
  onText: (text: string) => void,
  fallbackEncoding: () => Encoding = consoleEncoding,
): void {
  /** The start of a UTF-8 character whose remaining bytes are still to come. */
  let partialCharacter: Buffer = Buffer.alloc(0)
  /** Set from the first byte that isn't UTF-8 to the end of its line. */
  let fallback: iconv.DecoderStream | undefined

  stream.on('data', (chunk: Buffer) => {
    const bytes = partialCharacter.length > 0 ? Buffer.concat([partialCharacter, chunk]) : chunk
    partialCharacter = Buffer.alloc(0)
    const text = decodeUtf8(bytes) ?? splitLines(bytes).map(decodeLine).join('')
    if (text) onText(text)
  })
  stream.on('end', () => {
    const text = partialCharacter.length > 0 ? decodeFallback(partialCharacter) : ''
    const rest = text + (fallback?.end() ?? '')
    if (rest) onText(rest)
  })

  function decodeLine(line: Buffer): string {
    const text = decodeUtf8(line) ?? decodeFallback(line)
    if (!fallback || line.at(-1) !== LINE_FEED) return text
    const rest = fallback.end() ?? ''
    fallback = undefined
    return text + rest
  }

  /** Returns undefined if the bytes aren't UTF-8, or continue a line that wasn't. */
  function decodeUtf8(bytes: Buffer): string | undefined {
    const end = endOfLastCharacter(bytes)
    const complete = bytes.subarray(0, end)
    if (fallback || !isUtf8(complete)) return undefined
    partialCharacter = bytes.subarray(end)
    return complete.toString('utf8')
  }

  function decodeFallback(bytes: Buffer): string {
    fallback ??= iconv.getDecoder(fallbackEncoding(), { stripBOM: false })
    return fallback.write(bytes)
  }
}

/** Returns the length without an incomplete UTF-8 character at the end. */
function endOfLastCharacter(bytes: Buffer): number {
  for (let start = bytes.length - 1; start >= Math.max(0, bytes.length - 3); start--) {
    const byte = bytes[start]!
    if (byte < 0x80) break
    if (byte < 0xc0) continue // not the first byte of its character
    const size = byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4
    return start + size > bytes.length ? start : bytes.length
  }
  return bytes.length
}

/** Every line keeps its line break; the last one may have none. */
function splitLines(bytes: Buffer): Buffer[] {
  const lines: Buffer[] = []
  for (let start = 0; start < bytes.length; ) {
    const lineFeed = bytes.indexOf(LINE_FEED, start)
    const end = lineFeed < 0 ? bytes.length : lineFeed + 1
    lines.push(bytes.subarray(start, end))
    start = end
  }
  return lines
}
