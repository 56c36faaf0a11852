/*
 * Pins which text wins for each shape of progress, including a blank string and the cut to 120
 * characters.
 */
import { expect, test } from 'vitest'
import { progressText } from './progress-text'

test.each([
  [null, null],
  [' ', null],
  [0.5, '50%'],
  [42, '42'],
  [{ label: 'linking', percent: 3 }, 'linking'],
  [{ percent: 37.6, stage: 'sync' }, '38%'],
  [{ tier: 3 }, 'tier 3'],
  [{ a: 'x'.repeat(200) }, `{"a":"${'x'.repeat(113)}…`],
])('the progress %j reads %j', (progress, text) => expect(progressText(progress)).toBe(text))
