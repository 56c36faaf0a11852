// npm run bench -- [--files 100000] [xml …]: runs the named benchmarks, or all of them.
import { readdir } from 'node:fs/promises'
import { parseArgs } from 'node:util'
import type { Figure, Measure } from './figure'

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

let failCurrent: (error: unknown) => void
process.on('uncaughtException', (error) => failCurrent(error))

let missed = 0
const failed: string[] = []
for (const name of positionals.length > 0 ? positionals : known) {
  console.log(`\n${name}`)
  // An event listener that throws must fail only its own benchmark, not the whole run.
  const uncaughtError = new Promise<never>((_resolve, reject) => {
    failCurrent = reject
  })
  try {
    for (const figure of await Promise.race([runBenchmark(name), uncaughtError])) {
      if (!isMet(figure)) missed++
      console.log(describe(figure))
    }
  } catch (error) {
    failed.push(name)
    console.error('  FAILED', error)
  }
}
const summary = [
  ...(missed > 0 ? [`${missed} aims missed`] : []),
  ...(failed.length > 0 ? [`failed benchmarks: ${failed.length} (${failed.join(', ')})`] : []),
]
console.log(`\n${summary.join('\n') || 'every aim met'}`)
process.exit(failed.length > 0 ? 1 : 0)

async function runBenchmark(name: string): Promise<Figure[]> {
  const { measure } = (await import(new URL(`${name}.bench.mjs`, compiled).href)) as { measure: Measure }
  return measure({ files: Number(values.files) })
}

function isMet({ value, unit, baseline, aim }: Figure): boolean {
  const measured = baseline ? value / baseline.value : value
  return unit === 'MB/s' ? measured >= aim : measured <= aim
}

function describe(figure: Figure): string {
  const { name, value, unit, baseline, aim } = figure
  const bound = unit === 'MB/s' ? 'at least' : 'at most'
  const comparison = baseline
    ? `${round(value / baseline.value)} times ${baseline.name} (${round(baseline.value)} ${unit}); aim: ${bound} ${aim} times`
    : `aim: ${bound} ${aim} ${unit}`
  return `  ${isMet(figure) ? 'ok    ' : 'MISSED'} ${name}: ${round(value)} ${unit}, ${comparison}`
}

function round(value: number): string {
  return value >= 100 ? value.toFixed(0) : value.toPrecision(3)
}
