// npm run bench -- [--files 100000] [xml …]: runs the named benchmarks, or all of them.
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { readdir } from 'node:fs/promises'
import { parseArgs } from 'node:util'
import { killProcessTreeSync } from '@tarn-forge/process-runner'

const { values, positionals } = parseArgs({
  options: { files: { type: 'string', default: '10000' } },
  allowPositionals: true,
})
const compiled = new URL('.', import.meta.url)
const known = (await readdir(compiled))
  .filter((file) => file.endsWith('.bench.mjs'))
  .map((file) => file.slice(0, -'.bench.mjs'.length))
const unknown = positionals.filter((name) => !known.includes(name))
if (unknown.length > 0) {
  console.error(`no benchmark named ${unknown.join(', ')}; there are ${known.join(', ')}`)
  process.exit(2)
}

/** The longest takes a few minutes with 100,000 files. One that takes longer waits for something that never comes. */
const TIMEOUT_MS = 20 * 60_000

/** The leader of a process group, which Ctrl+C in the terminal doesn't reach. */
let running: ChildProcess | undefined
process.on('exit', () => running && killProcessTreeSync(running))
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => process.exit(1))

let missed = 0
const failed: string[] = []
for (const name of positionals.length > 0 ? positionals : known) {
  console.log(`\n${name}`)
  // In a process of its own, a benchmark can't fail the others or add to the memory that they measure.
  const benchmark = fork(new URL('run-benchmark.mjs', compiled), [name, values.files], { detached: true })
  running = benchmark
  benchmark.on('message', (count) => (missed += Number(count)))
  let isTimedOut = false
  const timer = setTimeout(() => {
    isTimedOut = true
    killProcessTreeSync(benchmark)
  }, TIMEOUT_MS)
  const [exitCode] = await once(benchmark, 'exit')
  clearTimeout(timer)
  running = undefined
  if (exitCode === 0) continue
  failed.push(name)
  console.error(isTimedOut ? `  FAILED: not finished after ${TIMEOUT_MS / 60_000} minutes` : '  FAILED')
}
const summary = [
  ...(missed > 0 ? [`${missed} aims missed`] : []),
  ...(failed.length > 0 ? [`failed benchmarks: ${failed.length} (${failed.join(', ')})`] : []),
]
console.log(`\n${summary.join('\n') || 'every aim met'}`)
process.exit(failed.length > 0 ? 1 : 0)
