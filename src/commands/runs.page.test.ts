/*
 * Pushes a series of build states into one `followRuns` and checks after each whether the Restart
 * Build row is enabled and whether `restartBuild` calls the bridge.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as titleBarModule from '../title-bar/title-bar'
import type * as runs from './runs'

declare const { initTitleBar }: typeof titleBarModule
declare const { followRuns }: typeof runs

const page = await openPageWith('title-bar/title-bar', 'commands/runs')

test('"Restart Build" builds the last model again, once a build has named one and none runs', async () => {
  const module = 'Fleet'
  const outcomes = await page.evaluate((module) => {
    const { restartBuild } = followRuns(initTitleBar(document.getElementById('titlebar')!))
    const row = document.querySelector('[data-row="run-restart-build"]')!
    // The order matters: the last state names no model, yet a restart still works because "Fleet"
    // is remembered from the earlier ones.
    const states = [
      { building: false, module: null, lastResult: null },
      { building: true, module, lastResult: null },
      { building: false, module: null, lastResult: { module } },
      { building: false, module: null, lastResult: null },
    ]
    return states.map((state) => {
      push('build.onState', state)
      // Drops the calls recorded so far, so that the count covers `restartBuild` alone.
      calls.length = 0
      restartBuild()
      return [!row.matches('.disabled'), calls.length]
    })
  }, module)
  expect(outcomes).toEqual([
    [false, 0],
    [false, 0],
    [true, 1],
    [true, 1],
  ])
})
