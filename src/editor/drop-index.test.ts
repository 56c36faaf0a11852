/*
 * Simulates a drop on five tabs and compares the resulting order.
 */
import { expect, test } from 'vitest'
import { dropIndex } from './drop-index'

test.each([
  ['B', 'before', 'D', 'ACBDE'],
  ['B', 'after', 'D', 'ACDBE'],
  ['D', 'before', 'B', 'ADBCE'],
  ['D', 'after', 'A', 'ADBCE'],
  ['A', 'after', 'E', 'BCDEA'],
  ['C', 'after', 'C', 'ABCDE'],
])('tab %s dropped %s tab %s gives %s', (dragged, side, over, result) => {
  const tabs = [...'ABCDE']
  const index = dropIndex(tabs.indexOf(dragged), tabs.indexOf(over), side === 'after')
  // The index counts without the dragged tab: B before D gives 2, which turns ACDE into ACBDE.
  const order = tabs.filter((tab) => tab !== dragged).toSpliced(index, 0, dragged)
  expect(order.join('')).toBe(result)
})
