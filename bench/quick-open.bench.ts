/*
 * Times the ranking of 10,000 generated names for queries from empty to ten letters long, with
 * each ranking aimed to fit into one frame.
 */
import { rankCommands } from '../src/quick-open/rank-commands'
import { type Measure, medianTime } from './figure'

const NAMES = 10_000
const FRAME_MS = 16
const WORDS = [
  'Sales',
  'Cust',
  'Table',
  'Ledger',
  'Invent',
  'Journal',
  'Trans',
  'Vend',
  'Line',
  'Form',
  'Tax',
]

export const measure: Measure = async () => {
  const names = Array.from({ length: NAMES }, (_, index) => {
    // Reads the index as a number in base 11, one digit per word. Index 22 has the digits 0, 2, 0
    // and becomes SalesTableSales22; the index at the end keeps repeated combinations unique.
    const word = (place: number) => WORDS[Math.floor(index / WORDS.length ** place) % WORDS.length]
    const title = `${word(0)}${word(1)}${word(2)}${index}`
    return { id: `element.${title}`, title, category: word(3) }
  })
  const figures = []
  for (const query of ['', 's', 'cust', 'salestable']) {
    figures.push({
      name: `ranking ${NAMES} names for "${query}"`,
      value: await medianTime(() => rankCommands(names, query, [], 20), 9),
      unit: 'ms' as const,
      aim: FRAME_MS,
    })
  }
  return figures
}
