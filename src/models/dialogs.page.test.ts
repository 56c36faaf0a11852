/*
 * Drives the model dialogs in a real page against a fake host: a test sets the host's answers,
 * acts through clicks and keys, then checks the visible text and the recorded calls. The tests
 * share one page and one set of models, whose names and packages are chosen to trigger particular
 * rules. The recorded calls are emptied before each test, so the expected lists hold that test's
 * calls only.
 */
import { beforeEach, expect, test } from 'vitest'
import type { ModelRecord } from '../../host/models/channels'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import type * as dialogs from './dialogs'

/**
 * Declares types only. The callbacks given to `page.evaluate` run in the browser, where these
 * functions have to exist as globals.
 */
declare const {
  openCreateModelDialog,
  openUpdateModelDialog,
  openDeleteModelDialog,
  showModelDependencies,
}: typeof dialogs

const page = await openPageWith('models/dialogs')
const { answer, called } = fakeHost(page)

/**
 * Builds a custom model that is alone in a package of its own name; a test overrides just the
 * fields that matter to it.
 */
const model = (name: string, fields: Partial<ModelRecord> = {}): ModelRecord => ({
  name,
  displayName: name,
  description: `About ${name}`,
  customization: 'Allow',
  publisher: 'Contoso',
  layer: '14',
  id: '9000',
  module: name,
  version: '1.0.0.0',
  moduleReferences: [],
  descriptorPath: `${name}/Descriptor/${name}.xml`,
  packageFolder: name,
  microsoft: false,
  ownsFolder: true,
  sharedFolder: false,
  ...fields,
})
/**
 * Controls and Scm share the package Suite, in which no model is called "Suite". Fleet has a line
 * break in its description and a reference to "Gone", which isn't installed. The two Microsoft
 * models are the default references.
 */
const models = [
  model('ApplicationFoundation', { microsoft: true }),
  model('ApplicationPlatform', { microsoft: true }),
  model('Controls', { module: 'Suite', packageFolder: 'Suite' }),
  model('Fleet', { description: 'About\n Fleet', moduleReferences: ['Gone'] }),
  model('Scm', { module: 'Suite', packageFolder: 'Suite' }),
]

beforeEach(async () => {
  await answer('models.list', { ok: true, models })
  await page.evaluate(() => {
    // Empties the array in place, inside the page, so code that holds a reference to it sees the
    // reset too.
    calls.length = 0
  })
})

const control = (id: string) => `#model-tarnforge-${id}`
const text = (selector: string) => page.$eval(selector, ({ textContent }) => textContent)
/**
 * Polls, because the status line may change only after an asynchronous answer.
 */
const expectStatus = (status: string) => expect.poll(() => text('.dialog .status-line')).toContain(status)
const toggle = (value: string) => page.click(`.checklist input[value=${value}]`)
/**
 * Types with real key presses so that the input listeners run. Backspace removes the selected text
 * first, which also makes an empty `value` work as "clear the field".
 */
async function fill(id: string, value: string) {
  await page.$eval(control(id), (field) => (field as HTMLInputElement).select())
  await page.keyboard.press('Backspace')
  await page.keyboard.type(value)
}

test('Create Model validates while typing and sends the checked references, including hidden ones', async () => {
  await answer('models.create', {
    ok: true,
    descriptorPath: 'Suite/Descriptor/Zoo.xml',
    moduleReferences: [],
  })
  await page.evaluate(() => openCreateModelDialog())
  // Typed before the name, which stops the mirroring: the request further down has the display
  // name "The Zoo" although the name ends as "Zoo".
  await fill('create-display', 'The Zoo')
  await fill('create-module', 'Fleet')
  await fill('create-name', 'suite')
  await page.click(control('create-next'))
  // The folder Suite exists already and case is ignored, so "suite" is refused as a name inside
  // the module Fleet.
  await expectStatus('a top-level folder named "suite"')
  // The main model of a package has its name.
  await fill('create-module', 'Suite')
  // With the module changed to "Suite" the name is accepted, and the next problem appears without
  // another click on Next.
  await expectStatus('publisher is required')
  await fill('create-name', 'Zoo')
  await expectStatus('publisher is required')
  // Enter is refused and moves the focus to the publisher, so the text typed next lands there
  // without a click.
  await page.keyboard.press('Enter')
  await page.keyboard.type('my microsoft')
  await expectStatus('a Microsoft publisher is reserved')
  await fill('create-publisher', 'Contoso')
  await page.keyboard.press('Enter')
  await fill('create-ref-filter', 'suite')
  expect(await page.$$eval('.checklist-rows input', (all) => all.map(({ value }) => value))).toEqual([
    'Controls',
    'Scm',
  ])
  // This filter hides the two default references. They are still expected in the request, which
  // shows that filtering doesn't affect what is checked.
  await fill('create-ref-filter', 'fle')
  await toggle('Fleet')
  await page.click(control('create-commit'))
  await expect.poll(() => text('.dialog-title')).toBe('Model "Zoo" created')
  expect(await called('models.create')).toMatchObject([
    [
      {
        name: 'Zoo',
        displayName: 'The Zoo',
        module: 'Suite',
        id: '9001',
        references: ['ApplicationPlatform', 'ApplicationFoundation', 'Fleet'],
      },
    ],
  ])
  // Not awaited yet: the listener has to be in place before the click that fires the event.
  const newObject = page.evaluate(
    () =>
      new Promise((resolve) =>
        addEventListener('xpp:new-object', (event) => resolve((event as CustomEvent).detail.prefill)),
      ),
  )
  await page.click(control('create-first-object'))
  expect(await newObject).toEqual({ model: 'Suite', module: 'Zoo' })
})

test('without a model list, the reason is shown and nothing can be submitted', async () => {
  await answer('models.list', { ok: false, models: [], reason: 'no D365 models found' })
  await page.evaluate(() => openCreateModelDialog())
  await expectStatus('no D365 models found')
  // Covers Next, the primary button of the first page, which must stay disabled after the failure.
  expect(await page.$('.dialog .primary:enabled')).toBeNull()
})

test('Apply sends all changes at once, and can be retried after a refusal', async () => {
  await answer('models.update', { ok: false, reason: 'dependency cycle' })
  // The lower-case name still opens Fleet.
  await page.evaluate(() => openUpdateModelDialog('fleet', 'parameters'))
  expect(await text(control('update-preview'))).toBe('(no changes)')
  expect(await page.$eval(control('update-customization'), (box) => (box as HTMLSelectElement).value)).toBe(
    'Allow',
  )
  await fill('update-description', '')
  expect(await text(control('update-preview'))).toBe('Description: "About\n Fleet" → ""')
  await fill('update-description', 'About')
  // Enter in the description adds a line break and doesn't submit. The result "About\nFleet" lacks
  // the space of the stored text, so it counts as a change.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Fleet')
  await fill('update-version-minor', 'x')
  await page.keyboard.press('Enter')
  await expectStatus('version must be')
  await fill('update-version-minor', '2')
  await page.click('.model-tabs button:last-child')
  await toggle('Gone')
  await toggle('Scm')
  // Checking Scm has checked Controls as well, since both belong to Suite, and the preview below
  // lists that module once.
  expect(await page.$$eval('.checklist input:checked', (all) => all.map(({ value }) => value))).toEqual([
    'Controls',
    'Scm',
  ])
  await page.click(control('update-apply'))
  await expectStatus('dependency cycle')
  expect(await text(control('update-preview'))).toBe(
    'Description: "About\n Fleet" → "About\nFleet"\n' +
      'Version: "1.0.0.0" → "1.2.0.0"\n+ reference Suite\n− reference Gone',
  )

  // With this answer the switch is called off: the picker goes back to Fleet and the edits are
  // kept.
  await answer('files.confirm', 2)
  await page.select(control('update-picker'), 'Scm')
  expect(await page.$eval(control('update-picker'), (box) => (box as HTMLSelectElement).value)).toBe('Fleet')

  // Unchecking one model of Suite drops the whole module again, so the second request has nothing
  // in `added`.
  await toggle('Controls')
  await answer('models.update', { ok: true, descriptorPath: '' })
  await page.click(control('update-apply'))
  await expect.poll(() => text('.xpp-toast')).toBe('model "Fleet" updated')
  // All four version parts are sent although only the minor one was edited.
  const version = { versionMajor: '1', versionMinor: '2', versionBuild: '0', versionRevision: '0' }
  const patch = { description: 'About\nFleet', ...version }
  expect(await called('models.update')).toEqual([
    ['Fleet', patch, { added: ['Suite'], removed: ['Gone'] }],
    ['Fleet', patch, { added: [], removed: ['Gone'] }],
  ])
})

test('what was discarded for another model is not asked about again', async () => {
  await page.evaluate(() => openUpdateModelDialog('fleet', 'parameters'))
  await fill('update-description', 'typed')
  // This answer discards the edits, unlike the 2 in the test above.
  await answer('files.confirm', 1)
  await page.select(control('update-picker'), 'Scm')
  await expect.poll(() => text(control('update-preview'))).toBe('(no changes)')
  // Escape has to close the dialog straight away, because the discarded text no longer counts as a
  // change.
  await page.keyboard.press('Escape')
  expect(await page.$('.dialog')).toBeNull()
})

test('permanent deletion is offered only for the model that the recycle bin refused', async () => {
  await answer('models.delete', { ok: false, reason: 'recycle bin unavailable', canPermanentDelete: true })
  // Nothing is preselected, so the dialog starts on Controls, as the first recorded call shows.
  await page.evaluate(() => openDeleteModelDialog(''))
  await page.click(control('delete-commit'))
  await expectStatus('recycle bin unavailable')
  await page.select(control('delete-picker'), 'Fleet')
  // Picking another model withdraws the offer, which was made for Controls only.
  expect(await page.$(control('delete-permanent'))).toBeNull()
  await page.click(control('delete-commit'))
  await expectStatus('recycle bin unavailable')
  await answer('models.delete', { ok: true, trashed: false })
  await page.click(control('delete-permanent'))
  await expect.poll(() => text('.xpp-toast')).toBe('model "Fleet" permanently deleted')
  // Fleet had to be refused once by itself before the permanent request could be sent.
  expect(await called('models.delete')).toEqual([
    ['Controls', false],
    ['Fleet', false],
    ['Fleet', true],
  ])
})

test('Model Dependencies shows its other sections when the build order fails', async () => {
  await answer('modelRefs.depsView', {
    ok: true,
    found: true,
    model: 'Fleet',
    references: [{ module: 'Gone', targetModel: null, dangling: true }],
    referencedBy: [],
    closure: ['Suite'],
    closureModels: ['Controls'],
  })
  await answer('modelRefs.buildOrder', { ok: false, reason: 'no order' })
  await page.evaluate(() => showModelDependencies('FLEET'))
  // A single request, spelled as the caller wrote it, shows that the early request was reused once
  // the list had resolved "FLEET" to "Fleet".
  expect(await called('modelRefs.depsView')).toEqual([[{ model: 'FLEET' }]])
  expect(await page.$eval('#modeldeps-picker', (picker) => (picker as HTMLSelectElement).value)).toBe('Fleet')
  // The refused build order takes up only its own section, as the last entry; the other three keep
  // their content.
  expect(
    await page.$$eval('#modeldeps-content :is(li, p)', (all) => all.map((line) => line.textContent)),
  ).toEqual([
    'Gone — not installed (dangling reference)',
    'no installed model references this one',
    'Suite → Controls',
    'no order',
  ])
})
