import { expect, test } from 'vitest'
import { writePreview } from './approval-preview'

const numbered = (count: number, prefix = '') =>
  Array.from({ length: count }, (_, index) => `${prefix}${index}`)
const diff = (current: string[], proposed: string[]) =>
  writePreview(current.join('\n'), proposed.join('\n')).split('\n')

test('a diff that fits shows every line', () => {
  expect(diff(['a', 'b', ''], ['a', 'c', ''])).toEqual([' a', '-b', '+c', ' '])
})

test('a long file shows only the lines around a change', () => {
  const lines = numbered(10_000)
  expect(diff(lines, lines.with(9000, 'new')).join('|')).toBe(
    '… (8997 unchanged lines)| 8997| 8998| 8999|-9000|+new| 9001| 9002| 9003|… (996 unchanged lines)',
  )
})

test.each([
  [numbered(200, 'x'.repeat(100)), numbered(200, 'x'.repeat(100)).with(199, 'new'), '+new'],
  [numbered(175, 'a'), numbered(175, 'b'), '… (diff truncated, 50 more lines)'],
  [['same', ...numbered(2001)], ['same', 'new'], '… (1851 more lines)'],
  [['same', ...numbered(2001)], ['same', 'new'], '+new'],
])('the caps apply only after shrinking (%#)', (current, proposed, line) => {
  expect(diff(current, proposed)).toContain(line)
})
