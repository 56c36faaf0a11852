// Started by main.ts: runs one benchmark, prints its figures and sends the number of missed aims.
import type { Figure, Measure } from './figure'

const [name, files] = process.argv.slice(2)
const { measure } = (await import(new URL(`${name}.bench.mjs`, import.meta.url).href)) as { measure: Measure }
const figures = await measure({ files: Number(files) })
for (const figure of figures) console.log(describe(figure))
// A benchmark may leave something open that would keep the process alive.
process.send!(figures.filter((figure) => !isMet(figure)).length, () => process.exit())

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
