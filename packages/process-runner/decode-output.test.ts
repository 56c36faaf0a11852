/*
 * Checks that output is decoded as UTF-8 or in the console's code page, line by line, however the
 * stream splits its bytes.
 */
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { encodingOfCodePage } from './console-encoding'
import { decodeOutput } from './decode-output'

async function decode(chunks: Uint8Array[], chcpOutput: string) {
  let text = ''
  const stream = Readable.from(chunks, { objectMode: false })
  decodeOutput(
    stream,
    (part) => {
      text += part
    },
    () => encodingOfCodePage(chcpOutput),
  )
  await new Promise((resolve) => stream.on('close', resolve))
  return text
}

const GERMAN = 'Aktive Codepage: 850.\r\n'

// In `6761e1`, the last byte could start a UTF-8 character, but the stream ends there, so code
// page 850 turns it into `ß`.
test.each([
  ['UTF-8', '66c3bc720ae282ac', GERMAN, 'für\n€'],
  ['a code page', '66817220e120e10d0a6f6b', GERMAN, 'für ß ß\r\nok'],
  ['a line of each', '66c3bc720a6681720a66c3bc72', GERMAN, 'für\nfür\nfür'],
  ['two bytes per character', '83658367835f0a83658358', 'Active code page: 932', 'テトダ\nテス'],
  ['a last byte that starts a UTF-8 character', '6761e1', GERMAN, 'gaß'],
  ['a code page that is not known', '668172', '', 'f\uFFFDr'],
])('%s is decoded, wherever its chunks are cut', async (_name, hex, chcpOutput, expected) => {
  const bytes = Buffer.from(hex, 'hex')
  expect(await decode([bytes], chcpOutput)).toBe(expected)
  // Chunks of one byte cut through every character of several bytes, so the decoder has to keep
  // incomplete ones.
  expect(
    await decode(
      Array.from(bytes, (byte) => Buffer.of(byte)),
      chcpOutput,
    ),
  ).toBe(expected)
})
