/*
 * Checks a breakpoint's glyph classes, its hover text and the three-way merge with tables of
 * cases.
 */
import { expect, test } from 'vitest'
import { glyphClassesOf, hoverOf, mergeBreakpoints } from './breakpoint'

const at = (id: string, line: number, enabled = true) => ({ id, line, enabled })

// Two spaces before a line break make it visible in Markdown. A log message hides the condition.
test.each([
  [{}, '', 'Breakpoint'],
  [{ condition: 'a*b', hitCondition: '3' }, ' xpp-bp-conditional', 'Condition: a\\*b  \nHit condition: 3'],
  [
    { condition: 'a', logMessage: 'b', enabled: false },
    ' xpp-bp-disabled xpp-bp-logpoint',
    'Logpoint: b  \n(disabled)',
  ],
])('the glyph and hover of %j', (settings, classes, hover) => {
  const breakpoint = { ...at('a', 1), ...settings }
  expect([glyphClassesOf(breakpoint), hoverOf(breakpoint)]).toEqual([`xpp-bp-glyph${classes}`, hover])
})

test.each([
  ['both added', [], [at('a', 1)], [at('b', 1), at('c', 2)], [at('c', 2), at('a', 1)]],
  ['each removed one', [at('a', 1), at('b', 2)], [at('a', 1)], [at('b', 2)], []],
  ['moved here, disabled there', [at('a', 1)], [at('a', 3)], [at('a', 1, false)], [at('a', 3, false)]],
  ['disabled here, moved there', [at('a', 1)], [at('a', 1, false)], [at('a', 3)], [at('a', 3, false)]],
])('merge: %s', (_name, base, local, stored, merged) => {
  expect(mergeBreakpoints(base, local, stored)).toEqual(merged)
})
