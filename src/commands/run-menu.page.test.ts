/*
 * Checks in a real page that build and debug states pushed through the fake bridge reach both the
 * palette's commands and the rows of the title bar. One page serves the whole file and keeps its
 * state, so the tests depend on their order: the stepping test expects the build commands just as
 * the last step of the first test left them.
 */
import { expect, test } from 'vitest'
import { buildState } from '../testing/build-state'
import type { Payload } from '../testing/fake-bridge'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as titleBar from '../title-bar/start'
import type * as runMenu from './run-menu'

declare const { startTitleBar }: typeof titleBar
declare const { installRunMenu }: typeof runMenu

const page = await openWorkbenchWith('title-bar/start', 'commands/run-menu')
await page.evaluate(() => {
  // Neither promise ever settles, so the pushes below are what drives the build state.
  answers['build.start'] = new Promise(() => {})
  answers['build.state'] = new Promise(() => {})
  const state = { phase: 'idle', adapter: null, threadId: null, reason: null, opId: null } as const
  answers['debug.state'] = { ok: true, state }
  startTitleBar(workbench)
  installRunMenu(workbench.menus)
})

/**
 * Null marks a command for which no title bar row is checked.
 */
const ROW_BY_COMMAND = {
  'run.cancelBuild': 'run-cancel-build',
  'run.restartBuild': 'run-restart-build',
  'xpp.buildModel': null,
  'debug.stepOver': 'debug-step-over',
}

/**
 * `commands` must be complete: a command of the table that isn't in it is expected to be disabled.
 */
async function expectEnabled(commands: string[]) {
  for (const [command, row] of Object.entries(ROW_BY_COMMAND)) {
    const enabled = commands.includes(command)
    expect(await page.evaluate((id) => workbench.commands.isEnabled(id), command), command).toBe(enabled)
    if (row) expect((await page.$(`[data-row="${row}"].disabled`)) === null, row).toBe(enabled)
  }
}

test('the Run rows and their commands follow the build', async () => {
  // A running build turns off Build Model as well as Restart Build, and a restart also needs a
  // module that some state has named.
  const steps: [state: Payload<'build.onState'>[0], enabled: string[]][] = [
    [buildState({ building: false, module: null }), ['xpp.buildModel']],
    [buildState({ building: true, module: 'Fleet' }), ['run.cancelBuild']],
    [buildState({ building: false, module: 'Fleet' }), ['run.restartBuild', 'xpp.buildModel']],
  ]
  for (const [state, enabled] of steps) {
    await page.evaluate((state) => push('build.onState', state), state)
    await expectEnabled(enabled)
  }
})

test('stepping is enabled while the debugger is paused', async () => {
  await page.evaluate(() =>
    push('debug.onState', { phase: 'paused', adapter: null, threadId: null, reason: null, opId: null }),
  )
  await expectEnabled(['run.restartBuild', 'xpp.buildModel', 'debug.stepOver'])
})

test('F10 enters the menu bar only without a debug session: the next step may be pressed too early', async () => {
  // The running phase has to come first: F10 in the terminated phase puts the focus on a menu
  // button, and nothing in the loop takes it away again.
  for (const [phase, entersBar] of [
    ['running', false],
    ['terminated', true],
  ] as const) {
    await page.evaluate(
      (phase) => push('debug.onState', { phase, adapter: null, threadId: null, reason: null, opId: null }),
      phase,
    )
    await page.keyboard.press('F10')
    expect(await page.evaluate(() => document.activeElement?.matches('.titlebar-menu-button'))).toBe(
      entersBar,
    )
  }
})
