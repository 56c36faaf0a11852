/*
 * Captures a fake stream, once as a terminal and once not, and compares what is recorded with what
 * still reaches the original write.
 */
import { expect, test } from 'vitest'
import { captureOutput } from './capture-output'

test.each([
  [false, ['one\n', 'logging failed\n', 'two\n']],
  [true, []],
])('output is recorded, and printed unless the stream is a terminal (%s)', async (isTTY, expected) => {
  const printed: string[] = []
  const stream = { isTTY, on: () => stream, write: (text: string) => printed.push(text) > 0 }
  const recorded: string[] = []
  captureOutput(stream as never, (text) => {
    recorded.push(text)
    // A write from inside the recorder must not be recorded again, or it would recurse.
    if (text === 'one') stream.write('logging failed\n')
  })
  stream.write('one\n')
  stream.write('\n')
  await new Promise<void>((resolve) => {
    const write = stream.write as (text: string, written: () => void) => boolean
    write('two\n', resolve)
    // The fake write never calls back; for a terminal, the capture does.
    if (!isTTY) resolve()
  })
  expect(recorded).toEqual(['one', 'two'])
  expect(printed.filter((text) => text !== '\n')).toEqual(
    isTTY ? expected : ['logging failed\n', 'one\n', 'two\n'],
  )
})
