/*
 * Runs the build feature in a real page, with the host's answers and pushes supplied by the test.
 * States are pushed as the host would push them, and the rows, the output and the recorded calls
 * are then read from the page. All tests share one page that is started once, so the output, the
 * last request and whether a build is running carry over from one test to the next. Their order
 * therefore matters.
 */
import { expect, test } from 'vitest'
import type { BuildState } from '../../host/build/channels'
import { buildState } from '../testing/build-state'
import { contextWith } from '../testing/context-with'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

/**
 * Gives the global of the page its type. The import is of types alone, so the module itself isn't
 * loaded into the test process.
 */
declare const { startBuild }: typeof start

const page = await openWorkbenchWith('build/start')
await page.evaluate(() => startBuild(workbench))

const lastResult = {
  module: 'A',
  errors: 0,
  warnings: 0,
  envCount: 0,
  durationMs: 1,
  exitCode: 0,
  upToDate: false,
}
/**
 * A build of package A that ended well; each test overrides just the fields it is about.
 */
const finished = (changes: Partial<BuildState> = {}) => buildState({ module: 'A', lastResult, ...changes })
const pushState = (state: BuildState) => page.evaluate((state) => push('build.onState', state), state)
/**
 * Read from the DOM rather than from what is visible, so this also works while the Output view
 * hides the problems.
 */
const rows = () => page.$$eval('.diag-row', (rows) => rows.map((row) => row.textContent))
const output = () => page.$eval('#build-output', (element) => element.textContent)

async function openDialog(response: BuildState) {
  await page.evaluate((response) => {
    // The names are deliberately out of order, and "A" is also the start of "Alt", which the
    // filter has to tell apart.
    answers['aot.listModels'] = ['b', 'C', 'A', 'Alt'].map((name) => ({
      name,
      modules: name === 'C' ? ['Extra'] : [],
    }))
    // With no known models, the active model "extra" can be found only among the modules of a
    // package, where it matches "Extra" and leads to C.
    answers['models.list'] = { ok: true, models: [] }
    answers['build.start'] = response
    answers['activeModel.get'] = { activeModel: 'extra', source: 'setting' }
    dispatchEvent(new CustomEvent('xpp:build-model'))
  }, response)
  await page.waitForSelector('#scaffold-ok')
}

const chosen = () => page.$$eval('#build-model-list input:checked', (all) => all.map(({ value }) => value))
/**
 * Gives the requests of the whole page so far, in the order in which they were sent.
 */
const requested = () =>
  page.evaluate(() => calls.filter(([name]) => name === 'build.start').map(([, request]) => request))

test.each<[Partial<BuildState>, string]>([
  [{}, 'No problems reported.'],
  [
    { lastResult: { ...lastResult, notRun: ['BP checks'] } },
    'Compiled, but not run, because the tool is missing: BP checks.',
  ],
  [
    { lastResult: { ...lastResult, exitCode: -1 } },
    'Build did not succeed (exit code -1) — see the Output tab.',
  ],
  [{ lastResult: { ...lastResult, exitCode: -1, cancelled: true } }, 'Build cancelled — see the Output tab.'],
  [{ available: false, unavailableReason: 'no xppc', lastResult: null }, 'Build unavailable: no xppc'],
  [{ module: null }, 'Build did not succeed — see the Output tab.'],
  [{ builtFolder: 'K:\\Other' }, 'The last build was of another folder: K:\\Other'],
  [
    { run: { options: {}, orderingNote: null, packages: [{ module: 'A', status: 'skipped', stages: [] }] } },
    'Build did not succeed — see the Output tab.',
  ],
])('a build without diagnostics states its outcome (%#)', async (changes, text) => {
  // The comparison is with the whole list, so a second row beside the outcome would fail the case.
  await pushState(finished(changes))
  expect(await rows()).toEqual([text])
})

test('Enter builds the active package, a typed one, the same again, or that of a new model', async () => {
  // A build that is unavailable ends at once, so Enter can be tested without a running build that
  // would affect the next dialog.
  const unavailable = finished({ available: false, unavailableReason: 'no xppc' })
  await openDialog(unavailable)
  expect(await chosen()).toEqual(['C'])
  await page.click('.build-option-row input')
  await page.keyboard.press('Enter')
  // The reason is the entire output because `runBuild` clears the log before it writes it.
  await expect.poll(output).toBe('no xppc\n')

  await openDialog(unavailable)
  // This time C comes from the last request, not from the active model.
  expect(await chosen()).toEqual(['C'])
  // The filter leaves the single package b, which is chosen in place of C.
  await page.keyboard.type('b')
  expect(await chosen()).toEqual(['b'])
  await page.keyboard.press('Backspace')
  // Both A and Alt remain, but A is the exact name, so it is chosen alone.
  await page.keyboard.type('a')
  expect(await chosen()).toEqual(['A'])
  // The empty filter brings back the initial choice C. The click then adds A, which makes the
  // second request A and C.
  await page.keyboard.press('Backspace')
  await page.click('[value=A]')
  await page.click('#scaffold-ok')
  // The option was clicked in the first dialog only; the second request has it because the dialog
  // proposes the last options again.
  const options = { incremental: true }
  await expect.poll(requested).toEqual([
    { modules: ['C'], options },
    { modules: ['A', 'C'], options },
  ])

  // The model's name differs from its package folder, so the check below shows that the folder is
  // what gets chosen.
  const detail = { model: 'New', packageFolder: 'Alt' }
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('xpp:model-created', { detail })), detail)
  await openDialog(unavailable)
  expect(await chosen()).toEqual(['Alt'])
  await page.keyboard.press('Escape')
})

test('a build brings OUTPUT to the front once, here, and not over a field', async () => {
  const isShown = () => page.$eval('#build-drawer', (drawer) => drawer.checkVisibility())
  const building = (changes: Partial<BuildState> = {}) =>
    pushState(buildState({ building: true, module: 'A', ...changes }))
  // The focused input in another tab stands for a field in which the user is typing.
  await page.evaluate(() => {
    const element = document.createElement('input')
    workbench.layout.registerPanelTab('terminal', 'TERMINAL', { element, focus: () => element.focus() })
    workbench.layout.showPanelTab('terminal')
  })
  await building()
  // Still the same build, since none has ended in between. A push for its next package doesn't
  // count as a start.
  await building({ module: 'B' })
  expect(await isShown()).toBe(false)
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  // The field has lost the focus, but this is no new start either, so the drawer stays hidden.
  await building({ module: 'C' })
  expect(await isShown()).toBe(false)

  // Ends the build, without which the next push wouldn't count as a start.
  await pushState(finished())
  await building({ isOtherWindow: true })
  expect(await isShown()).toBe(false)

  await pushState(finished())
  await building()
  expect(await isShown()).toBe(true)
  // The first tab button is Output, and a double click on it hides the panel. The next package of
  // the running build must not bring it back.
  await page.click('.build-tab', { count: 2 })
  await building({ module: 'B' })
  expect(await isShown()).toBe(false)
})

test('a refused build says so and keeps the output of the running one', async () => {
  // The drawer must know of the running build before the request, or it would clear the output
  // that is expected to stay.
  await pushState(buildState({ building: true }))
  await page.evaluate(() => push('build.onOutput', { text: 'compiling\n', heartbeat: false }))
  await openDialog(
    buildState({ building: true, refused: true, unavailableReason: 'a build is already running' }),
  )
  await page.keyboard.press('Enter')
  await expect.poll(output).toContain('compiling\nbuild not started: a build is already running')
  // No problems are listed while a build runs, and the refusal must not add a row.
  expect(await rows()).toEqual([])
})

test('the output names the metadata folder to which the user switches', async () => {
  await pushState(buildState({ building: true, module: 'A' }))
  // An empty log gets no such line, so this relies on the output that the test before has left.
  await page.evaluate((context) => push('context.onChanged', ...context), contextWith('/b'))
  // Ends the build for the tests that follow. The line was written at the switch and keeps its
  // wording.
  await pushState(finished())
  expect(await output()).toContain(
    '--- the metadata folder is now /b, but the running build is still that of the former one ---',
  )
})

test('a build that the host rejects says why', async () => {
  await openDialog(buildState())
  await page.evaluate(() => {
    // A rejection, unlike a refused state, reaches the drawer as a message, which it writes after
    // the same prefix.
    answers['build.start'] = () => Promise.reject(new Error('the environment is now B'))
  })
  await page.keyboard.press('Enter')
  await expect.poll(output).toContain('build not started: the environment is now B')
})

test('a problem names its file and line, and a click goes there', async () => {
  await page.evaluate(() => {
    answers['files.read'] = '<AxForm>\n  bad;\n</AxForm>'
  })
  const file = 'file:///aot/AxForm/Car.xml'
  await pushState(
    finished({
      diagnostics: [
        { severity: 'error', file, line: 2, column: 3, message: 'bad', source: 'xppc', module: 'A' },
      ],
      tasks: [{ message: 'later', source: 'output' }],
    }),
  )
  expect(await rows()).toEqual([
    '[error] Car.xml:2 — bad (xppc)',
    'Tasks (TODO) — 1',
    '☐ (no location) — later',
  ])
  // The task has no file and is therefore no button, so this finds the diagnostic. The click is
  // made in the page because a mouse click would need the row to be visible.
  await page.$eval('button.diag-row', (row) => row.click())
  const cursor = () => {
    const editor = workbench.editorGroups.activeEditor()
    return `${editor.getModel()?.uri.path} ${editor.getPosition()}`
  }
  // Polled because the document is opened asynchronously after the click.
  await expect.poll(() => page.evaluate(cursor)).toBe('/aot/AxForm/Car.xml (2,3)')
})
