/*
 * Runs the scaffold dialog and the one-click extension in a real page, with a fake host that
 * answers by channel name and records the calls, and a clock that the tests move by hand. All
 * tests share one page, so a dialog or timer that a test leaves behind would reach the next one.
 * Before each test the answers are reset to an active model Fleet and a host that refuses the
 * first generation for a missing reference. Tests override what they need before they open a
 * dialog.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { ModelRecord } from '../../host/models/channels'
import type { ScaffoldResult } from '../../host/scaffold/channels'
import { advanceClock, installFakeClock, settle } from '../testing/fake-clock'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { projectDetail } from '../testing/project-detail'
import type * as oneClick from './create-extension'
import type * as start from './start'

/**
 * Types only: the functions exist in the page, where the callbacks given to evaluate run.
 */
declare const { startScaffold, createExtensionInActiveProject }: typeof start & typeof oneClick
declare global {
  var finish: () => void
  var newFile: Promise<unknown>
}

const page = await openPageWith('scaffold/start', 'scaffold/create-extension')
const { answer, called, push } = fakeHost(page)
const REFUSAL = 'extension rejected: a reference is missing'
const status = () => page.$eval('#scaffold-status', ({ textContent }) => textContent)

async function click(selector: string, count = 1) {
  await page.click(selector, { count })
  await settle(page)
}

beforeAll(async () => {
  // Installed before startScaffold, so that timers set from then on wait for advanceClock.
  await installFakeClock(page)
  await page.evaluate(() => startScaffold())
})

beforeEach(async () => {
  const active = projectDetail({ name: 'Zoo', relPath: 'Zoo.rnrproj', model: 'Fleet', elementCount: 0 })
  await answer('activeModel.get', { activeModel: 'Fleet', source: 'project', projectName: 'Zoo' })
  await answer('projects.state', { ok: true, workspaceRoot: '/w', projects: [], active })
  // With this answer, adding an element is tried once more after 1500 ms, which is why some tests
  // expect two equal calls.
  await answer('projects.addElement', { ok: false, reason: 'unknown', code: 'not-indexed' })
  await answer('models.list', { ok: true, models: [] })
  await answer('aot.suggestNames', [])
  await answer('scaffold.proposeName', 'Cust1_Extension')
  await answer('scaffold.listMembers', [])
  await answer('models.addReference', { ok: true, descriptorPath: '', moduleReferences: [] })
  await page.evaluate((refusal) => {
    // Empties the array in place, because the page keeps recording into the same one.
    calls.length = 0
    // Refuses the first request.
    answers['scaffold.generate'] = () => {
      // A call is recorded before its answer is made, so a count of 1 means that this is the first
      // request.
      if (calls.filter(([name]) => name === 'scaffold.generate').length === 1) {
        const details = { model: 'Fleet', elementModel: 'Suite', elementName: 'Cust' }
        throw Object.assign(new Error(refusal), { code: 'missing-reference', details })
      }
      // Splits into package Fleet, model Fleet, type AxClass and file New.xml. The model list is
      // empty, so the package name is compared with the active project's model; both are Fleet,
      // and the element is added as New.
      return { fileName: 'New.xml', relPath: 'Fleet\\Fleet\\AxClass\\New.xml', fullPath: '' }
    }
  }, REFUSAL)
})

test('a form that is chosen among the suggestions is extended, and not the table of its name', async () => {
  const names = ['AxTable', 'AxForm'].map((type) => ({ name: 'Cust', type, detail: 'Suite' }))
  await answer('aot.suggestNames', names)
  // A plain error carries no missing-reference code, so no card appears and the dialog stays open
  // for the second request.
  await page.evaluate(() => {
    const file = { fileName: 'New.xml', relPath: 'Fleet/Fleet/AxClass/New.xml', fullPath: '' }
    answers['scaffold.generate'] = () =>
      calls.filter(([name]) => name === 'scaffold.generate').length === 1
        ? Promise.reject(new Error('disk full'))
        : file
  })
  await push('scaffold.onMenuNewObject', 'classExtension')
  await page.type('#scaffold-target', 'Cust')
  await advanceClock(page, 200)
  await settle(page)
  const rows = await page.$$eval('.suggestion-list .row', (all) =>
    all.map((row) => row.getAttribute('title')),
  )
  expect(rows).toEqual(['Cust table, Suite', 'Cust form, Suite'])
  // The second ArrowDown reaches the form, which has the same name as the table above it.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  await click('#scaffold-ok')
  // Typing the name again means whatever the host finds.
  await page.type('#scaffold-target', 's\b')
  await click('#scaffold-ok')
  const [[chosen], [typed]] = (await called('scaffold.generate')) as [[object], [object]]
  expect(chosen).toMatchObject({ targetName: 'Cust', targetKind: 'form' })
  // The name is Cust again, but typing has dropped the choice, and with it the kind.
  expect(typed).not.toHaveProperty('targetKind')
  // Passes the 400 ms before the dialog closes and the 1500 ms before the element is added again,
  // so that neither runs into the next test.
  await advanceClock(page, 1500)
})

test('Escape closes only the card, and the dialog keeps its entries for another try', async () => {
  await push('scaffold.onMenuNewObject', 'tableExtension')
  await page.type(
    '#scaffold-fields',
    'note:string:@Custom:Notes\n\ncode:string:20\nflag\nowner:string:30:Car owner',
  )
  // The newline presses Enter, which submits the dialog.
  await page.type('#scaffold-target', 'Cust\n')
  await page.waitForSelector('#modelref-card')
  await page.keyboard.press('Escape')
  await settle(page)
  // Declining the card brings back the host's original error.
  expect(await status()).toBe(`error: ${REFUSAL}`)

  // A double click must send one request: with the refused one before it, that makes two.
  await click('#scaffold-ok', 2)
  // The blank line is skipped and flag falls back to string. For owner, the rest "30:Car owner"
  // gives size 30 and the label after the colon, while the label of note keeps its own colon.
  const fields = [
    { name: 'note', type: 'string', label: '@Custom:Notes' },
    { name: 'code', type: 'string', stringSize: 20 },
    { name: 'flag', type: 'string' },
    { name: 'owner', type: 'string', label: 'Car owner', stringSize: 30 },
  ]
  const request = { kind: 'tableExtension', model: 'Fleet', module: '', targetName: 'Cust', fields }
  expect(await called('scaffold.generate')).toEqual([[request], [request]])
  await advanceClock(page, 1500)
  expect(await page.$('#scaffold-overlay')).toBeNull()
  expect(await called('projects.addElement')).toEqual(Array(2).fill([{ name: 'New', axType: 'AxClass' }]))
})

/**
 * Unlike the own models below, its name differs from its package folder, so mixing up the two
 * folders would show.
 */
const FOUNDATION = {
  ...{ name: 'Foundation', module: 'ApplicationSuite', packageFolder: 'ApplicationSuite' },
  ...{ microsoft: true, publisher: 'Contoso' },
} as ModelRecord
const ownModel = (name: string) =>
  ({ name, module: name, packageFolder: name, microsoft: false }) as ModelRecord

// An empty form gets the only own model, Car, and so does one that names another publisher's
// model. With Car and Bus there is no single candidate, so those folders are cleared. Bus is kept
// in the last row, because it is already an own model.
test.each([
  [{}, ['Car'], ['Car', 'Car']],
  [{ model: 'ApplicationSuite', module: 'Foundation' }, ['Car'], ['Car', 'Car']],
  [{ model: 'ApplicationSuite', module: 'Foundation' }, ['Car', 'Bus'], ['', '']],
  [{ model: 'Bus', module: 'Bus' }, ['Car', 'Bus'], ['Bus', 'Bus']],
])('without an active model, %o and the own models %j propose %j', async (prefill, own, folders) => {
  // An active model would lock the fields, and then nothing is proposed.
  await answer('activeModel.get', { activeModel: null, source: null })
  await answer('models.list', { ok: true, models: [FOUNDATION, ...own.map(ownModel)] })
  await page.evaluate((prefill) => {
    const detail = { kind: 'classExtension', prefill }
    window.dispatchEvent(new CustomEvent('xpp:new-object', { detail }))
  }, prefill)
  await settle(page)
  const values = await page.$$eval('#scaffold-model, #scaffold-module', (inputs) =>
    inputs.map((input) => (input as HTMLInputElement).value),
  )
  expect(values).toEqual(folders)
  await click('#scaffold-cancel')
})

test("folders of Microsoft's are marked, and a free name is proposed", async () => {
  await answer('activeModel.get', { activeModel: null, source: null })
  await answer('models.list', { ok: true, models: [FOUNDATION] })
  await push('scaffold.onMenuNewObject', 'eventHandler')
  // The package has a single model, so its folder Foundation is filled in as well and the note
  // finds its owner.
  await page.type('#scaffold-model', 'ApplicationSuite')
  await page.type('#scaffold-target', 'Cust')
  await page.waitForSelector('#scaffold-microsoft-note', { visible: true })
  // The proposal arrives when the user is already in its field.
  await page.click('#scaffold-ext-name')
  await advanceClock(page, 200)
  await page.keyboard.type('My')
  // The added digit makes a folder that no model has, so the note disappears.
  await page.type('#scaffold-module', '2')
  await page.waitForSelector('#scaffold-microsoft-note', { hidden: true })
  await click('#scaffold-ok')
  // Exactly My is expected: what is typed replaces the proposal and isn't appended to it.
  expect(await called('scaffold.generate')).toMatchObject([[{ extensionName: 'My' }]])
  await click('#scaffold-cancel')
})

test.each([
  ['', false],
  ['a', true],
])(
  'a class that is written after the dialog was closed and %j typed opens behind: %s',
  async (text, isBehind) => {
    // The host's answer stays pending until finish is called, which leaves time to close the
    // dialog first. The listener is added beforehand, so the event can't be missed. The path has
    // no folders and so doesn't match the active model, which keeps the project out of this test.
    await page.evaluate(() => {
      const { promise, resolve } = Promise.withResolvers<ScaffoldResult>()
      answers['scaffold.generate'] = promise
      window.finish = () => resolve({ fileName: 'New.xml', relPath: 'New.xml', fullPath: '' })
      window.newFile = new Promise((resolve) =>
        window.addEventListener('xpp:open-file', (event) => resolve((event as CustomEvent).detail), {
          once: true,
        }),
      )
    })
    await push('scaffold.onMenuNewObject', 'classExtension')
    await page.type('#scaffold-target', 'Cust\n')
    // Closing doesn't stop a request that is under way; the file is still opened afterwards.
    expect(await page.$eval('#scaffold-cancel', ({ textContent }) => textContent)).toBe('Close')
    await click('#scaffold-cancel')
    // The empty text presses no key, so the user hasn't moved on and the file opens in front.
    await page.keyboard.type(text)
    await page.evaluate(() => finish())
    expect(await page.evaluate(() => newFile)).toMatchObject({ relPath: 'New.xml', isBehind })
  },
)

test('one click adds the reference and retries while the index catches up', async () => {
  await answer('modelRefs.suggest', {
    ok: true,
    elementModel: 'Suite',
    missing: ['Suite'],
    addable: ['Suite'],
  })
  // Not awaited, because the work waits for the card, which is clicked only after evaluate has
  // returned.
  await page.evaluate(() => {
    void createExtensionInActiveProject(
      { name: 'Cust', type: 'AxClass', file_path: '' },
      { activeModel: 'Fleet' },
    )
  })
  await click('#modelref-card-accept')
  // The host still reports Suite as missing right after it was added. Instead of a second card,
  // the same request follows after 1500 ms.
  await advanceClock(page, 1500)
  expect(await called('models.addReference')).toEqual([['Fleet', 'Suite']])
  const request = { kind: 'classExtension', targetName: 'Cust' }
  expect(await called('scaffold.generate')).toMatchObject([[request], [request]])
  // Just one call so far, as its own retry would need another 1500 ms.
  expect(await called('projects.addElement')).toEqual([
    [{ name: 'New', axType: 'AxClass', folder: 'Extensions' }],
  ])
})

test('one click offers a reference that only another model of the module has', async () => {
  // Nothing is missing according to this answer, so the card comes from the host's refusal of the
  // first generation.
  await answer('modelRefs.suggest', { ok: true, elementModel: 'Suite', missing: [], addable: [] })
  await page.evaluate(() => {
    void createExtensionInActiveProject(
      { name: 'Cust', type: 'AxTable', file_path: '' },
      { activeModel: 'Fleet' },
    )
  })
  await page.waitForSelector('#modelref-card')
  await click('#modelref-card-accept')
  expect(await called('models.addReference')).toEqual([['Fleet', 'Suite']])
  // The refused request and the one after the reference was added. The second succeeds at once, so
  // the clock needn't move.
  expect(await called('scaffold.generate')).toHaveLength(2)
})
