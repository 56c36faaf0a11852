import { expect, test } from 'vitest'
import type { BuildState } from '../../host/build/channels'
import { buildState } from '../testing/build-state'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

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
const finished = (changes: Partial<BuildState> = {}) => buildState({ module: 'A', lastResult, ...changes })
const pushState = (state: BuildState) => page.evaluate((state) => push('build.onState', state), state)
const rows = () => page.$$eval('.diag-row', (rows) => rows.map((row) => row.textContent))
const output = () => page.$eval('#build-output', (element) => element.textContent)

async function buildFromDialog(response: BuildState) {
  await page.evaluate((response) => {
    answers['aot.listModels'] = ['b', 'C', 'A'].map((name) => ({ name, modules: [] }))
    answers['build.start'] = response
    dispatchEvent(new CustomEvent('xpp:build-model'))
  }, response)
  await page.waitForSelector('#scaffold-ok:disabled')
  for (const control of ['[value=b]', '[value=C]', '.build-option-row input', '#scaffold-ok'])
    await page.$eval(control, (element) => (element as HTMLElement).click())
}

test.each<[Partial<BuildState>, string]>([
  [{}, 'No problems reported.'],
  [
    { lastResult: { ...lastResult, exitCode: -1 } },
    'Build did not succeed (exit code -1) — see the Output tab.',
  ],
  [{ available: false, unavailableReason: 'no xppc', lastResult: null }, 'Build unavailable: no xppc'],
  [{ module: null }, 'Build did not succeed — see the Output tab.'],
  [
    { run: { options: {}, orderingNote: null, packages: [{ module: 'A', status: 'skipped', stages: [] }] } },
    'Build did not succeed — see the Output tab.',
  ],
])('a build without diagnostics states its outcome (%#)', async (changes, text) => {
  await pushState(finished(changes))
  expect(await rows()).toEqual([text])
})

test('the dialog sends models in list order, and an unavailable build shows its reason', async () => {
  await buildFromDialog(finished({ available: false, unavailableReason: 'no xppc' }))
  await expect.poll(output).toBe('no xppc\n')
  expect(await page.evaluate(() => calls.findLast(([name]) => name === 'build.start'))).toEqual([
    'build.start',
    { modules: ['C', 'b'], options: { incremental: true } },
  ])
})

test('a running build shows the OUTPUT tab, and a double click on "Output" hides the panel', async () => {
  const isShown = () => page.$eval('#build-drawer', (drawer) => drawer.checkVisibility())
  await page.evaluate(() => {
    workbench.layout.registerPanelTab('terminal', 'TERMINAL', { element: document.createElement('div') })
    workbench.layout.showPanelTab('terminal')
  })
  for (const _ of ['behind the terminal', 'in a hidden panel']) {
    expect(await isShown()).toBe(false)
    await pushState(buildState({ building: true }))
    expect(await isShown()).toBe(true)
    await page.click('.build-tab', { count: 2 })
  }
  expect(await isShown()).toBe(false)
})

test('a refused build says so and keeps the output of the running one', async () => {
  await pushState(buildState({ building: true }))
  await page.evaluate(() => push('build.onOutput', { text: 'compiling\n', heartbeat: false }))
  await buildFromDialog(
    buildState({ building: true, refused: true, unavailableReason: 'a build is already running' }),
  )
  await expect.poll(output).toContain('compiling\nbuild not started: a build is already running')
  expect(await rows()).toEqual([])
})

test('a click opens the form, not the table of the same name, at the statement', async () => {
  await page.evaluate(() => {
    answers['aot.root'] = '/aot'
    answers['aot.elements'] = ({ type = 'AxTable' }) => ({
      ready: true,
      elements: [{ name: 'Car', type, model: 'A', file_path: `${type}/Car.xml` }],
    })
    answers['aot.readFile'] =
      '<AxForm>\n<SourceCode>\n<Declaration><![CDATA[\nclass Car\n{\n  bad;\n}\n]]></Declaration></SourceCode></AxForm>'
  })
  const file = 'dynamics://Form/car/Method/run'
  await pushState(
    finished({
      diagnostics: [
        { severity: 'error', file, line: 3, column: 3, message: 'bad', source: 'xppc', module: 'A' },
      ],
      tasks: [{ message: 'later', source: 'output' }],
    }),
  )
  expect(await rows()).toEqual([
    `[error] ${file}:3 — bad (xppc)`,
    'Tasks (TODO) — 1',
    '☐ (no location) — later',
  ])
  await page.$eval('button.diag-row', (row) => row.click())
  const cursor = () => {
    const editor = workbench.editorGroups.activeEditor()
    return `${editor.getModel()?.uri.path} ${editor.getPosition()}`
  }
  await expect.poll(() => page.evaluate(cursor)).toBe('/aot/AxForm/Car.xml (6,3)')
})
