/*
 * Tests the property grid in a browser page, with real key presses, because focus, caret and blur
 * decide when an edit is reported. One page serves all tests, and a fresh grid is put into it
 * before each. Functions given to `page.evaluate` run in that page, so they share state through
 * globals there: `showProperties` renders the rows, their callbacks append to `edits`, and the
 * tests read that log back.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as propertyGrid from './property-grid'

declare const { createPropertyGrid }: typeof propertyGrid
declare global {
  var grid: propertyGrid.PropertyGrid
  var edits: unknown[][]
  var showProperties: (subject: string, name: string) => void
}

const page = await openPageWith('widgets/property-grid')
/**
 * One string per row, in the order Name, Width, Style.
 */
const values = () =>
  page.$$eval('.property-row > :is(input, select, textarea)', (all) =>
    all.map((input) => (input as HTMLInputElement).value),
  )

beforeEach(() =>
  page.evaluate(() => {
    window.edits = []
    window.grid = createPropertyGrid('Properties')
    window.showProperties = (subject, name) => {
      // Each call captures its own `subject`, so the log shows which call's callback received an
      // edit, not just what was typed.
      const onChange = (value: unknown) => edits.push([subject, value ?? 'unset'])
      const reset = { tooltip: 'Reset', run: () => edits.push([subject, 'reset']) }
      grid.show(subject, [
        {
          key: 'general',
          title: 'General',
          rows: [
            { key: 'Name', label: 'Name', kind: 'text', value: name, onChange },
            { key: 'Width', label: 'Width', kind: 'number', value: 5, onChange, reset },
            { key: 'Style', label: 'Style', kind: 'select', value: 'Legacy', options: ['Auto'], onChange },
          ],
        },
      ])
    }
    document.body.replaceChildren(grid.element)
    showProperties('first', 'Id')
    // Every test starts in the Name field with the caret after "Id".
    grid.element.querySelector('input')!.focus()
  }),
)

test('an update keeps text being typed and its caret; commit reports the text once', async () => {
  await page.keyboard.press('Home')
  await page.keyboard.type('Re')
  // Rewriting the field here would lose "Re" and move the caret. Because it stays after "Re", the
  // next "c" gives "RecId".
  await page.evaluate(() => showProperties('first', 'Id'))
  await page.keyboard.type('c')
  await page.evaluate(() => grid.commit())
  // Leaving the field commits again, but the commit above made "RecId" the `defaultValue`, so
  // nothing is left to report.
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => edits)).toEqual([['first', 'RecId']])
})

test('a text is reported once it is complete, also if another window was active meanwhile', async () => {
  await page.keyboard.type('Cust')
  await page.evaluate(() => {
    // What the browser does when another window becomes active.
    document.hasFocus = () => false
    for (const type of ['change', 'blur']) document.activeElement!.dispatchEvent(new Event(type))
    document.hasFocus = () => true
  })
  await page.keyboard.type('Account')
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => edits)).toEqual([['first', 'IdCustAccount']])
})

test('a refused edit is reverted by the next update, and a value outside the options is shown', async () => {
  // The line break is typed as Enter, which reports "Idx". Showing "Id" again then stands for a
  // refusal: the field still has the focus, but holds no uncommitted text, so it is overwritten.
  await page.keyboard.type('x\n')
  await page.evaluate(() => showProperties('first', 'Id'))
  expect(await values()).toEqual(['Id', '5', 'Legacy'])
})

test('text that is not a number is discarded, and an empty number is reported as unset', async () => {
  await page.keyboard.press('Tab')
  // A lone "e" makes the number input report `badInput`, so leaving the field restores 5 instead
  // of reporting an empty value.
  await page.keyboard.type('e')
  await page.keyboard.press('Tab')
  expect([await values(), await page.evaluate(() => edits)]).toEqual([['Id', '5', 'Legacy'], []])
  await page.$eval('input[type=number]', (input) => input.select())
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => edits)).toEqual([['first', 'unset']])
})

test.for([
  ['typed text', 'Id', 'input', 'x'],
  ['a typed number', 'Id', 'input[type=number]', '7'],
  ['text that is not a number', 'Id', 'input[type=number]', 'e'],
  ['text of several lines', 'one\ntwo', 'textarea', '!'],
] as const)('Escape discards %s, and is then left to others', async ([, name, selector, typed]) => {
  await page.evaluate((name) => {
    showProperties('first', name)
    // Runs after the editor's own handler, as the key bubbles up, so `defaultPrevented` tells
    // whether the editor used the key.
    grid.element.onkeydown = ({ key, defaultPrevented }) => edits.push([key, defaultPrevented])
  }, name)
  const before = await values()
  await page.type(selector, typed)
  // Typing has logged its own keys by now. After this, an edit reported by the final Tab would
  // show up as an extra entry.
  await page.evaluate(() => (window.edits = []))
  for (const key of ['Escape', 'Escape', 'Tab'] as const) await page.keyboard.press(key)
  expect(await page.$eval(selector, ({ validity }) => validity.badInput)).toBe(false)
  expect([await values(), await page.evaluate(() => edits)]).toEqual([
    before,
    [
      ['Escape', true],
      ['Escape', false],
      ['Tab', false],
    ],
  ])
})

test('the arrow keys change a choice, and Escape closes its list without a change', async () => {
  await page.focus('select')
  // ArrowUp reports "Auto" at once. The first open list is left by Escape, which reports nothing;
  // the second is left by Tab, which chooses "Legacy". Hence two edits.
  for (const key of ['ArrowUp', 'Space', 'ArrowDown', 'Escape', 'Space', 'ArrowDown', 'Tab'] as const)
    await page.keyboard.press(key)
  expect(await page.evaluate(() => edits)).toEqual([
    ['first', 'Auto'],
    ['first', 'Legacy'],
  ])
})

test('a text of several lines keeps them when it is edited', async () => {
  // The text area hands back LF only, so the expected CRLF must come from the property's value.
  await page.evaluate(() => showProperties('first', 'one\r\ntwo'))
  await page.type('textarea', '!')
  await page.keyboard.press('Tab')
  expect(await page.evaluate(() => edits)).toEqual([['first', 'one\r\ntwo!']])
})

test('after an edit, Tab skips the reset button', async () => {
  // The reset button is known by its title; an editor without one is known by the key of its row.
  const focused = () =>
    page.$eval(':focus', (element) => element.getAttribute('title') || element.parentElement?.dataset.key)
  await page.keyboard.press('Tab')
  await page.keyboard.type('7')
  await page.keyboard.press('Tab')
  expect(await focused()).toBe('Style')
  // Leaving Width made its reset button focusable again, so going backwards from Style reaches it.
  await page.keyboard.down('Shift')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Shift')
  expect(await focused()).toBe('Reset')
})

test('on a change of subject, typed text goes to the old one and sections stay collapsed', async () => {
  await page.keyboard.press('End')
  await page.keyboard.type('x')
  await page.evaluate(() => showProperties('second', 'Other'))
  expect(await page.evaluate(() => edits)).toEqual([['first', 'Idx']])
  // The browser reports the change with a delay.
  await page.$eval('details', (details) => {
    // The grid records a collapsed section in its own `toggle` handler, so the next subject may
    // only be shown after that event. Listening starts before the click so that it can't be
    // missed.
    const toggled = new Promise<void>((resolve) => {
      details.addEventListener('toggle', () => resolve(), { once: true })
    })
    details.querySelector('summary')?.click()
    return toggled
  })
  // A new subject gets newly built sections, so only the remembered key can keep this one closed.
  await page.evaluate(() => showProperties('third', 'Last'))
  expect(await page.$('details[open]')).toBeNull()
})
