/*
 * Tests the verdicts on the Model menu with made-up menu rows and event counters, mixing one sound
 * menu bar with faulty variants.
 */
import { expect, test } from 'vitest'
import {
  judgeModelClick,
  judgeModelRouting,
  judgeNativeModelMenu,
  judgeTitleBarModelMenu,
  MODEL_EVENTS,
} from './model-menu-judges'

/**
 * Written out again, so that a change to the judge's own list shows up as a failing case.
 */
const labels = [
  'Create Model…',
  'Update Model Parameters…',
  'View Model Dependencies…',
  'Manage Model References…',
  'Delete Model…',
  'Build Model…',
]
/**
 * The state after the routing check: each event has fired one time.
 */
const once = Object.fromEntries(Object.values(MODEL_EVENTS).map((name) => [name, 1]))
/**
 * Gives each top menu the same rows, which does no harm because the judge reads those of Model
 * alone.
 */
const native = (top: string[], rows = labels) =>
  judgeNativeModelMenu(top.map((label) => ({ label, submenu: rows.map((label) => ({ label })) })))

// The last row has the right count but no click, so the count alone must not be enough.
test.each([
  ['a menu in its place', native(['View', 'Model', 'Run']), 'PASS'],
  ['a menu after Run', native(['View', 'Run', 'Model']), 'FAIL'],
  ['a menu bar without View', native(['Model', 'Run']), 'FAIL'],
  ['a missing row', native(['View', 'Model', 'Run'], labels.slice(1)), 'FAIL'],
  ['no title-bar menu', judgeTitleBarModelMenu({ titlebarMenu: false }), 'FAIL'],
  ['rows out of order', judgeTitleBarModelMenu({ titlebarMenu: true, labels: labels.toReversed() }), 'FAIL'],
  ['no counters', judgeModelRouting(null), 'FAIL'],
  ['an event that fires twice', judgeModelRouting({ ...once, 'xpp:model-deps': 2 }), 'FAIL'],
  ['a click that does nothing', judgeModelClick({ clicked: true }, once), 'FAIL'],
  ['no row to click', judgeModelClick({}, { 'xpp:model-create': 2 }), 'FAIL'],
])('the verdict for %s', (_, { outcome }, expected) => expect(outcome).toBe(expected))
