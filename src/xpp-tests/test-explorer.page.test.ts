/*
 * Runs the test explorer in a page against a fake host. A single test follows one session: an
 * earlier run is shown, a new one is started by keyboard, the tree is refreshed during the run,
 * and the run ends. Each part relies on the focus and the collapsed rows that the part before has
 * left.
 */
import { expect, test } from 'vitest'
import type { TestDiscoveryResult, TestRunState } from '../../host/xpp-tests/channels'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import type * as logView from '../widgets/log-view'
import type * as testExplorer from './test-explorer'

declare const { createTestExplorer, createLogView }: typeof testExplorer & typeof logView

const page = await openPageWith('xpp-tests/test-explorer', 'widgets/log-view')
const host = fakeHost(page)

/**
 * Both classes get the same methods, so one name gives two methods in total.
 */
function discovery(...methodNames: string[]): TestDiscoveryResult {
  const methods = methodNames.map((name) => ({ name, line: 7, viaAttribute: false }))
  const classes = ['A', 'B'].map((name) => ({ name, filePath: `${name}.xml`, baseClass: '', methods }))
  const tree = { models: [{ model: 'M', classes }], classCount: 2, methodCount: 2 * methods.length }
  return { ok: true, partial: false, truncated: false, tree }
}

const idle: TestRunState = {
  running: false,
  available: true,
  unavailableReason: null,
  channel: null,
  classes: [],
  nodeStates: {},
  results: [],
  oldFailures: [],
  summary: null,
  error: null,
}
/**
 * Reads the visible rows alone, so collapsed ones are missing, and removes the symbol of the run
 * button from the text.
 */
const rows = () =>
  page.$$eval('.tree .row', (rows) =>
    rows.filter((row) => row.checkVisibility()).map((row) => row.textContent.replace('▶', '')),
  )

test("shows an earlier run, starts one by keyboard, and keeps the user's place", async () => {
  const summary = {
    total: 1,
    passed: 0,
    failed: 1,
    skipped: 0,
    unknown: 0,
    durationMs: 1500,
    exitCode: 2,
    problem: null,
    untested: 'without the unbuilt changes in Fleet',
  }
  // The answers have to be in place before the explorer is created, as it asks for them then. The
  // node states are keyed by class, or by class and method: `A` and `A/a`.
  await host.answer('tests.state', {
    ...idle,
    summary,
    nodeStates: { A: 'fail', 'A/a': 'fail' },
    results: [
      { className: 'A', method: 'a', outcome: 'failed', durationMs: 1, message: '2 > 1  Call stack: a' },
    ],
  })
  await host.answer('tests.discover', discovery('a'))
  await host.answer('tests.start', { ok: true })
  await page.evaluate(() => {
    const { element } = createTestExplorer({ async openAtLine() {} }, createLogView('Run output'))
    element.style.height = '400px'
    document.body.replaceChildren(element)
  })
  // The failure's reason has its own row, without the call stack. The number after M counts
  // classes: it stays 2 below, when the methods double.
  await expect.poll(rows).toEqual(['M (2)', '✗A', '✗a', '2 > 1', 'B', 'a'])
  // 1500 ms are rounded to 2 s.
  expect(await page.$eval('.status-line', (line) => line.textContent)).toBe(
    'last run: 0 passed, 1 failed (2s) — without the unbuilt changes in Fleet',
  )

  await page.focus('.tree .row')
  // Moves from the model to class A, collapses it, goes on to its run button and presses that.
  for (const key of ['ArrowDown', 'ArrowLeft', 'Tab', 'Enter'] as const) await page.keyboard.press(key)
  expect(await host.called('tests.start')).toMatchObject([
    [{ classes: ['A'], tests: [{ className: 'A', method: 'a' }] }],
  ])

  await host.push('tests.onState', { ...idle, running: true, nodeStates: { A: 'running', 'B/a': 'pass' } })
  await host.answer('tests.discover', discovery('a', 'b'))
  // A click by script doesn't move the focus, so the check below shows whether the refresh itself
  // keeps it on A's run button.
  await page.$eval('.view-toolbar button', (refresh) => refresh.click())
  // A is still collapsed after the refresh, and the new method `b` appears under B. B has no mark,
  // because the pushed states name just its method.
  await expect.poll(rows).toEqual(['M (2)', '⟳A', 'B', '✓a', 'b'])
  expect(await page.evaluate(() => document.activeElement?.getAttribute('title'))).toBe('Run A')

  // The run ends while its cancel button has the focus. The focus must then move to a row of the
  // tree, so that the keyboard user can go on from there.
  await page.focus('[title="Cancel the in-flight test run"]')
  await host.push('tests.onState', idle)
  expect(await page.evaluate(() => document.activeElement?.matches('.tree .row'))).toBe(true)
})
