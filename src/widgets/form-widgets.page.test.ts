/*
 * Drives form widgets in a browser page with key presses and pointer actions, then checks field
 * values, shown rows, the focus and the number of submissions. A test builds its widget inside the
 * page and passes it to `showForm`, which puts it into a dialog with the id `form` and an OK
 * button. What later steps need is kept on `window`, because a function given to `evaluate` can't
 * capture variables of the test. Enter submits the form unless the widget takes the key, and
 * `submitCount` tells the two apart.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as buttons from './buttons'
import type * as checklist from './checklist'
import type { Dialog } from './dialog-frame'
import type * as editableRows from './editable-rows'
import type * as fields from './fields'
import type * as modalDialog from './modal-dialog'
import type * as suggestionField from './suggestion-field'

/**
 * These names are used in functions that run in the page, so they must be globals there; the type
 * imports provide no values.
 */
declare const { formButton }: typeof buttons
declare const { createChecklist }: typeof checklist
declare const { createEditableRows }: typeof editableRows
declare const { actionSelect, createTextField, setOptions, textInput }: typeof fields
declare const { openModalDialog }: typeof modalDialog
declare const { addSuggestions }: typeof suggestionField
declare global {
  var form: Dialog | undefined
  var showForm: (content: HTMLElement) => void
  var submitCount: number
  var models: checklist.Checklist
  var suggestions: suggestionField.Suggestions
}

const page = await openPageWith(
  ...['buttons', 'checklist', 'editable-rows', 'fields', 'modal-dialog', 'suggestion-field'].map(
    (name) => `widgets/${name}`,
  ),
)
const press = async (...keys: Parameters<typeof page.keyboard.press>[0][]) => {
  for (const key of keys) await page.keyboard.press(key)
}
/**
 * Without a match this is an empty array, which is how the tests see that a list is closed.
 */
const texts = (selector: string) => page.$$eval(selector, (all) => all.map(({ textContent }) => textContent))
const inputValues = () => page.$$eval('#form input', (all) => all.map(({ value }) => value))

beforeEach(() =>
  page.evaluate(() => {
    // Undefined before the first test; after that, the dialog that the previous test may have left
    // open.
    window.form?.close()
    window.submitCount = 0
    window.showForm = (content) => {
      window.form = openModalDialog({
        id: 'form',
        title: 'Test',
        content: [content],
        buttons: [formButton('OK', { primary: true, onclick: () => submitCount++ })],
        submitOnEnter: true,
      })
    }
  }),
)

test('a checklist keeps the checks of filtered rows, and is one Tab stop that skips disabled rows', async () => {
  await page.evaluate(() => {
    window.models = createChecklist({ id: 'models', label: 'Models', filter: {} })
    models.setItems([
      { value: 'Platform', checked: true },
      { value: 'FleetA' },
      { value: 'FleetB', disabled: true },
      { value: 'FleetC' },
      { value: 'FleetD' },
    ])
    showForm(models.element)
  })
  // The leading space must count as filter text. If it toggled the checked row, `Platform` would
  // be missing from the checked values below.
  await page.keyboard.type(' fleet')
  expect(await texts('#models .row')).toEqual(['FleetA', 'FleetB', 'FleetC', 'FleetD'])
  // The arrow keys go to FleetA and then past the disabled FleetB to FleetC, which Space checks.
  await press('ArrowDown', 'ArrowDown', 'Space', 'Tab')
  expect(await page.evaluate(() => models.checkedValues())).toEqual(['Platform', 'FleetC'])
  expect(await texts(':focus')).toEqual(['OK'])
})

test('an open list stays usable when its options change, and closes when a shortcut moves the focus', async () => {
  await page.evaluate(() => showForm(actionSelect(['main', 'release', 'topic'], {})))
  // The first press opens the closed list at `main`, the second moves on to `release`.
  await press('ArrowDown', 'ArrowDown')
  // Four options replace three, so the focused `release` element is removed. `setOptions` must
  // focus its successor, or the next arrow key would not reach `topic`.
  await page.$eval('#form select', (select) =>
    setOptions(select, ['fix', 'main', 'release', 'topic'], 'main'),
  )
  await press('ArrowDown')
  expect(await texts('option:focus')).toEqual(['topic'])
  // The focus moves from an option to an element outside the select, which is the case that makes
  // `cancelableSelect` close its list.
  await page.focus('#form button')
  expect([await texts('select:open'), await texts(':focus')]).toEqual([[], ['OK']])
})

const showSuggestionField = () =>
  page.evaluate(() => {
    const field = createTextField('Form')
    window.suggestions = addSuggestions(field)
    showForm(field.element)
  })
const loadSuggestions = () =>
  page.evaluate(() => {
    const many = Array.from({ length: 20_000 }, (_, index) => `Form${index}`)
    // The entries that match `cust` come last and in the reverse of the expected order, so the
    // order shown can't be that of the input.
    suggestions.set([...many, 'MyCust', 'CustTable', 'Cust'].map((value) => ({ value })))
  })

test('suggestions that arrive late are shown, prefix matches first; Enter and Tab take only a chosen one', async () => {
  await showSuggestionField()
  await page.keyboard.type('cust')
  await loadSuggestions()
  expect(await texts('[role=option]')).toEqual(['Cust', 'CustTable', 'MyCust'])
  // Nothing is chosen yet, so Enter leaves `cust` as typed and submits the form.
  await press('Enter')
  expect([await inputValues(), await page.evaluate(() => submitCount)]).toEqual([['cust'], 1])
  // ArrowUp goes round to the last suggestion. This Enter takes it instead of submitting, so the
  // count stays at 1.
  await press('ArrowUp', 'Enter')
  expect([await inputValues(), await page.evaluate(() => submitCount)]).toEqual([['MyCust'], 1])
  expect(await texts('[role=option]')).toEqual([])
  await press('Backspace', 'ArrowDown', 'Tab')
  expect(await inputValues()).toEqual(['MyCust'])
})

test('methods are found by their names first, then by the rest of the signature', async () => {
  await showSuggestionField()
  // Typing `update` should rank the equal name first, then the name that starts with it, then the
  // one that contains it. `find` matches through its parameter alone and comes last.
  await page.evaluate(() =>
    suggestions.set(
      ['canUpdate', 'find', 'updateAll', 'update'].map((name) => ({
        name,
        value: `void ${name}(${name === 'find' ? 'boolean _forUpdate' : ''})`,
      })),
    ),
  )
  await page.keyboard.type('update')
  expect(await texts('[role=option]')).toEqual([
    'void update()',
    'void updateAll()',
    'void canUpdate()',
    'void find(boolean _forUpdate)',
  ])
})

test('an arrow key keeps its effect when new suggestions arrive', async () => {
  await showSuggestionField()
  await page.keyboard.type('cust')
  // There is nothing to choose from yet, but the press must count: it selects `Cust` once the list
  // arrives, and the second press moves on to `CustTable`.
  await press('ArrowDown')
  await loadSuggestions()
  await press('ArrowDown')
  await loadSuggestions()
  await press('Enter')
  expect(await inputValues()).toEqual(['CustTable'])
})

test('a suggestion list does not take what was typed when the pointer crosses it, and covers no button', async () => {
  await showSuggestionField()
  await loadSuggestions()
  await page.keyboard.type('c')
  await page.click('#form .button')
  expect([await inputValues(), await page.evaluate(() => submitCount)]).toEqual([['c'], 1])
  await press('Tab', 'c')
  // Pointing at an option must not choose it, so the Enter that follows submits `c` unchanged.
  await page.hover('[role=option]')
  await press('Enter')
  expect([await inputValues(), await page.evaluate(() => submitCount)]).toEqual([['c'], 2])
})

test('a list gets suggestions for the entry at the caret', async () => {
  await page.evaluate(() => {
    const field = createTextField('Fields', { value: 'Id,, B' })
    addSuggestions(field, ',').set([{ value: 'CustTable' }])
    showForm(field.element)
  })
  // Three steps from the start put the caret between the two commas. The empty entry there is
  // filled, with a space before it, and its neighbours stay as they are.
  await press('Home', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'c', 'ArrowDown', 'Enter')
  expect(await inputValues()).toEqual(['Id, CustTable, B'])
})

test('a long suggestion list is capped, can be clicked, and takes Escape before its dialog', async () => {
  await showSuggestionField()
  await loadSuggestions()
  await press('f')
  expect(await texts('[role=option]')).toHaveLength(50)
  // The numbering starts at `Form0`, so the eighth option is `Form7`.
  await page.click('[role=option]:nth-child(8)')
  // ArrowDown opens the list again, and Escape closes it without changing the field. The next
  // Escape reaches the dialog, which asks before discarding the input.
  await press('ArrowDown', 'Escape')
  expect([await inputValues(), await texts('[role=option]')]).toEqual([['Form7'], []])
  await press('Escape')
  expect(await page.$('#discard-overlay')).not.toBeNull()
  await press('Enter')
  expect(await page.$('#form')).toBeNull()
})

test('editable rows focus a new row, and keep the focus in the list after a removal', async () => {
  await page.evaluate(() => {
    const names = ['a', 'b']
    showForm(
      createEditableRows({
        addLabel: 'Add',
        rowCount: () => names.length,
        addRow: () => names.push(''),
        removeRow: (index) => names.splice(index, 1),
        renderRow: (row, index) => row.append(textInput({ value: names[index] })),
      }),
    )
  })
  await press('Tab')
  // The button of the next row gets the focus while the key is held.
  for (let repeat = 0; repeat < 2; repeat++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect(await inputValues()).toEqual(['b'])
  await pause(page)
  await press('Enter')
  await pause(page)
  // With no row left, Enter falls on the add button, and `c` is typed into the field of the new
  // row.
  await press('Enter', 'c')
  expect(await inputValues()).toEqual(['c'])
})
