import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'

// The scripts have no types.
const { printOutput } = await import(new URL('print-output.mjs', import.meta.url).href)

const startPrinter = (script: string) => spawn(process.execPath, ['-e', script], { stdio: 'pipe' })

test('a terminal that prints nothing holds up neither the program nor its end', async () => {
  const program = new PassThrough()
  const output = printOutput([program], startPrinter('setInterval(() => {}, 1000)'))
  for (let count = 0; count < 100; count++) {
    if (!program.write('x'.repeat(100_000))) await new Promise((resolve) => program.once('drain', resolve))
  }
  program.end()
  await output.end()
})

test('the last lines are printed', async () => {
  const program = new PassThrough()
  const printer = startPrinter('process.stdout.write("started"); process.stdin.pipe(process.stdout)')
  const output = printOutput([program], printer)
  await once(printer.stdout, 'data')
  let printed = ''
  printer.stdout.on('data', (chunk) => (printed += chunk))
  program.end('Größe\n')
  await output.end()
  expect(printed).toBe('Größe\n')
})
