/*
 * Covers both levels of fallback in `parseLayout`, whole layout or single field, and the order of
 * the limits in `clampSize`.
 */
import { expect, test } from 'vitest'
import { clampSize, defaultLayout, parseLayout } from './layout-state'

const sizes = { sidebar: 300, panel: 200, right: 250 }

test.each([
  ['nothing', null],
  ['invalid JSON', '{"version":2'],
  ['another version', JSON.stringify({ version: 1, sizes })],
  ['no sizes', JSON.stringify({ version: 2, panelHidden: false })],
])('the defaults apply when storage holds %s', (_, text) =>
  expect(parseLayout(text)).toEqual(defaultLayout()),
)

test('missing or mistyped fields take their defaults', () => {
  const text = JSON.stringify({
    version: 2,
    sizes: { panel: 333, right: 'wide' },
    panelHidden: 0,
    rightHidden: false,
  })
  // `panelHidden: 0` becomes false, not the default true, because only a literal `true` hides the
  // panel.
  expect(parseLayout(text)).toEqual({
    version: 2,
    sizes: { sidebar: 280, panel: 333, right: 260 },
    sidebarHidden: false,
    panelHidden: false,
    activeTab: null,
    rightHidden: false,
  })
})

// In the third row, 60% of 250 is 150, below the side bar's minimum of 160, so the minimum wins.
test.each([
  ['sidebar', 900, 1000, 600],
  ['sidebar', 100, 1000, 160],
  ['sidebar', 300, 250, 160],
  ['panel', 50, 1000, 100],
  ['panel', 600, 1000, 350],
  ['right', 600, 1000, 400],
] as const)('%s of %i px in a workbench of %i by 500 px becomes %i', (dock, size, width, clamped) =>
  expect(clampSize(dock, size, { width, height: 500 })).toBe(clamped),
)
