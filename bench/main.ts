// npm run bench -- [--files 100000] [xml …]: runs the named benchmarks, or all of them.
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readdir } from 'node:fs/promises'
import { parseArgs } from 'node:util'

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

let missed = 0
const failed: string[] = []
for (const name of positionals.length > 0 ? positionals : known) {
  console.log(`\n${name}`)
  // In a process of its own, a benchmark can't fail the others or add to the memory that they measure.
  const benchmark = fork(new URL('run-benchmark.mjs', compiled), [name, values.files])
  benchmark.on('message', (count) => (missed += Number(count)))
  const [exitCode] = await once(benchmark, 'exit')
  if (exitCode === 0) continue
  failed.push(name)
  console.error('  FAILED')
}
const summary = [
  ...(missed > 0 ? [`${missed} aims missed`] : []),
  ...(failed.length > 0 ? [`failed benchmarks: ${failed.length} (${failed.join(', ')})`] : []),
]
console.log(`\n${summary.join('\n') || 'every aim met'}`)
process.exit(failed.length > 0 ? 1 : 0)
