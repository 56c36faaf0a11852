/*
 * Covers decoding on in-memory bytes, and the file-type check on a real path.
 */
import { expect, test } from 'vitest'
import { decodeText, readTextFile } from './text-file'

test.each([
  ['a byte-order mark', [0xef, 0xbb, 0xbf, 0x61], 'a'],
  ['non-ASCII text', [0xc3, 0xa9], 'é'],
  ['an empty file', [], ''],
])('%s is read', (_what, bytes, text) => expect(decodeText(Buffer.from(bytes), 'x')).toBe(text))

// A lone 0xE9 is a truncated UTF-8 sequence; the other rows fail on their zero byte, though 50 00
// 51 is valid UTF-8.
test.each([
  ['a Windows code page', [0xe9]],
  ['UTF-16', [0xff, 0xfe, 0x61, 0]],
  ['a binary file', [0x50, 0, 0x51]],
])('%s is refused', (_what, bytes) =>
  expect(() => decodeText(Buffer.from(bytes), '/AOT/Foo.xpo')).toThrow('Foo.xpo is not UTF-8 text'),
)

test.skipIf(process.platform === 'win32')('a device is refused, since reading it may never end', () =>
  expect(readTextFile('/dev/null')).rejects.toThrow('null is not a file'),
)
