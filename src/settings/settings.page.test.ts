/*
 * Operates the settings dialog in a page and checks both what it shows and which writes it sends.
 * All tests share one page, so the setup before each test closes whatever the last one left open,
 * installs the answers again, opens the dialog by its menu command and empties the list of
 * recorded calls. Each test thus starts from a snapshot in which only the author, Ann, is stored.
 */
import { beforeEach, expect, test } from 'vitest'
import type { SettingsEditorSnapshot, SettingType } from '../../host/settings/channels'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

/**
 * Declarations for the type checker only: functions given to `page.evaluate` run inside the page
 * and find these names as globals there.
 */
declare const { startSettings }: typeof start
declare global {
  var snapshotOf: (values: Record<string, unknown>) => SettingsEditorSnapshot
}

const page = await openWorkbenchWith('settings/start')
await page.evaluate(() => {
  const types: Record<string, SettingType> = {
    autoSave: 'boolean',
    author: 'string',
    options: 'json',
    apiKey: 'password',
  }
  // `apiKey` is split off so that the secret gets into neither `values` nor `modified`; the
  // snapshot tells only that it is configured, and its source. `{ author: 'Ann' }` gives a
  // `modified` list of just `author`.
  window.snapshotOf = ({ apiKey, ...values }) => ({
    ok: true,
    schema: Object.entries(types).map(([key, type]) => ({
      key,
      type,
      category: 'general',
      label: key,
      description: `A ${type}.`,
      default: null,
      writeOnly: type === 'password',
      blankClears: false,
    })),
    categories: [{ id: 'general', label: 'General' }],
    // Otherwise the page would store its theme.
    values: { colorTheme: 'dark', themeChosen: true, ...values },
    modified: Object.keys(values),
    writeOnly: { apiKey: { configured: Boolean(apiKey), source: apiKey ? 'settings' : null } },
    unknown: [{ key: 'byHand', preview: '1' }],
    path: '/data/settings.json',
  })
  startSettings(workbench)
})

beforeEach(async () => {
  // Escape closes a dialog that is still open, or brings up the question about text that was not
  // applied, which Enter then confirms.
  await page.keyboard.press('Escape')
  if (await page.$('#discard-overlay')) await page.keyboard.press('Enter')
  // The answers must be in place before the menu command opens the dialog, which then asks for its
  // snapshot. A write is answered with a snapshot that stores just the written key, so Ann is gone
  // after it.
  await page.evaluate(() => {
    answers['settings.get'] = snapshotOf({ author: 'Ann' })
    answers['settings.set'] = (key, value) => ({ ok: true, snapshot: snapshotOf({ [key]: value }) })
    push('onMenuCommand', 'menu:file-preferences', [])
  })
  await page.waitForSelector('.settings-row')
  await page.evaluate(() => calls.splice(0))
})

/**
 * The element types are needed because the row around the control has the same `data-key`.
 */
const control = (key: string) => `:is(input, textarea)[data-key="${key}"]`
/**
 * Gives the checked state of a checkbox and the text of other controls.
 */
const stateOf = (key: string) =>
  page.$eval(control(key), (input) =>
    input.matches('[type=checkbox]') ? input.matches(':checked') : 'value' in input && input.value,
  )
const textOf = (selector: string) => page.$eval(selector, ({ textContent }) => textContent)
const keys = () => page.$$eval('div.settings-row', (rows) => rows.map(({ dataset }) => dataset.key))
/**
 * `slice(1)` drops the call's name and leaves the key and the value.
 */
const writes = () =>
  page.evaluate(() => calls.filter(([name]) => name === 'settings.set').map((call) => call.slice(1)))

test('the search and the modified filter narrow the rows', async () => {
  await page.click('#settings-modified-toggle')
  // `byHand` remains because the modified filter applies to declared keys only.
  expect(await keys()).toEqual(['author', 'byHand'])
  // "auto" is found in the key and "bool" in the description "A boolean.". Since `autoSave` isn't
  // modified, it appears only after the filter is switched off.
  await page.type('#settings-search', 'BOOL auto')
  expect(await textOf('#settings-content')).toBe('No modified settings match')
  await page.click('#settings-modified-toggle')
  expect(await keys()).toEqual(['autoSave'])
})

test('a secret is sent once and does not stay in its field', async () => {
  // The newline presses Enter, which submits the secret.
  await page.type(control('apiKey'), 'secret\n')
  await expect.poll(() => stateOf('apiKey')).toBe('')
  // Clicks the Clear button, which accounts for the second write, with null.
  await page.click('[data-key="apiKey"] button')
  expect(await writes()).toEqual([
    ['apiKey', 'secret'],
    ['apiKey', null],
  ])
})

test('invalid JSON is not sent, and a refused checkbox returns to the stored value', async () => {
  await page.type(control('options'), '{')
  await page.click('[data-key="options"] button')
  expect(await textOf('#settings-status')).toMatch(/^invalid JSON: /)
  await page.evaluate(() => {
    answers['settings.set'] = { ok: false, reason: 'refused' }
  })
  await page.click(control('autoSave'))
  await expect.poll(() => textOf('#settings-status')).toBe('refused')
  // The redraw after the refusal unchecks the box but leaves the unapplied JSON text alone.
  expect([await stateOf('autoSave'), await stateOf('options')]).toEqual([false, '{'])
  // The invalid JSON left no write; the checkbox was sent and then refused.
  expect(await writes()).toEqual([['autoSave', true]])
})

test('Escape stores no half-typed text, and asks about JSON that is not applied', async () => {
  const isOpen = (id: string) => page.evaluate((id) => document.getElementById(id) !== null, id)
  await page.type(control('options'), '[1')
  await page.type(control('author'), 'ka')
  await page.keyboard.press('Escape')
  expect(await isOpen('discard-overlay')).toBe(true)
  // Dismisses the question, so the dialog stays and the author line gets its typed text back, "ka"
  // in front of the stored "Ann".
  await page.keyboard.press('Escape')
  await expect.poll(() => stateOf('author')).toBe('kaAnn')
  // Asks again, and this time Enter agrees to discard: the dialog closes and neither text has been
  // written.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  expect([await isOpen('ux6-settings-overlay'), await writes()]).toEqual([false, []])
})

test('a half-typed text is not stored because another window becomes active', async () => {
  await page.type(control('author'), 'ka')
  // Imitates a window that loses the focus while its field stays the active element. The override
  // is an own property of `document`, so deleting it brings the built-in method back.
  await page.evaluate(() => {
    document.hasFocus = () => false
    for (const type of ['change', 'blur']) document.activeElement!.dispatchEvent(new Event(type))
    Reflect.deleteProperty(document, 'hasFocus')
  })
  expect(await writes()).toEqual([])
  // Moving the focus within the page does store the text.
  await page.focus('#settings-search')
  expect(await writes()).toEqual([['author', 'kaAnn']])
})

test('a click beside the dialog stores the typed text', async () => {
  await page.type(control('author'), 'ka')
  await page.mouse.click(2, 2)
  expect([await page.$('#ux6-settings-overlay'), await writes()]).toEqual([null, [['author', 'kaAnn']]])
})

test('a push waits while the user types, and a value of the wrong type is pointed out', async () => {
  await page.type(control('options'), '[1')
  // The focus is still in `options`, whose text is unapplied, so this push has to wait and the
  // author remains Ann.
  await page.evaluate(() => push('settings.onChanged', snapshotOf({ author: 'Bo', autoSave: 'yes' })))
  expect(await stateOf('author')).toBe('Ann')
  // Leaving the field releases the push, but only after a timeout, hence the poll.
  await page.focus('#settings-search')
  await expect.poll(() => stateOf('author')).toBe('Bo')
  // The unapplied JSON outlasts the redraw that the push caused.
  expect(await stateOf('options')).toBe('[1')
  expect(await textOf('[data-key="autoSave"] .text-warning')).toBe(
    'settings.json holds "yes", which is not a boolean.',
  )
})
