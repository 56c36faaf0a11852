/*
 * Presses real keys in a page and checks which element has the focus, mostly by its text. Each
 * test starts with a newly built body and the focus just before the list, so the first Tab enters
 * it. Callbacks given to `page.evaluate` run in the page, so they reach `list`, `rowsFor` and the
 * module's functions as globals.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as rowKeys from './row-keys'

declare const { addRowKeys, keepRowFocus }: typeof rowKeys
declare global {
  var list: HTMLElement
  var rowsFor: (names: string) => string
}

const page = await openPageWith('widgets/row-keys')
const focused = () => page.evaluate(() => document.activeElement!.textContent)
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key as 'Tab')
}

beforeEach(() =>
  page.evaluate(() => {
    window.rowsFor = (names) =>
      [...names].map((name) => `<button class="row" tabindex="-1">${name}</button>`).join('')
    document.body.innerHTML = `<details open><summary>before</summary><div id="list"></div></details>
      <button>after</button>`
    window.list = document.getElementById('list')!
    // The stops are a, b, c, × and more, at index 0 to 4; x and y join them only once their
    // `details` is open.
    list.innerHTML = `<p class="row">no stop</p>${rowsFor('abc')}
      <p class="row">no stop<button tabindex="-1">×</button></p>
      <details><summary class="row" tabindex="-1">more</summary>${rowsFor('xy')}</details>`
    addRowKeys(list)
    document.querySelector('summary')!.focus()
  }),
)

test('the list is a single Tab stop in both directions and remembers the focused row', async () => {
  await press('Tab')
  expect(await focused()).toBe('a')
  await press('ArrowDown', 'Tab')
  expect(await focused()).toBe('after')
  await page.keyboard.down('Shift')
  await press('Tab')
  expect(await focused()).toBe('b')
  // While b has the focus, the list's own tabIndex is -1, so this leaves the list instead of
  // stopping on it.
  await press('Tab')
  expect(await focused()).toBe('before')
  await page.keyboard.up('Shift')
})

test('the keys stop at the ends and skip collapsed rows', async () => {
  await press('Tab', 'ArrowUp')
  expect(await focused()).toBe('a')
  await press('End')
  expect(await focused()).toBe('more')
  await press('Enter', 'ArrowDown')
  expect(await focused()).toBe('x')
  await press('Home', 'ArrowDown', 'ArrowDown', 'ArrowDown')
  expect(await focused()).toBe('×')
  await press('Home')
  expect(await focused()).toBe('a')
})

test('the focus keeps its index when the rows are replaced', async () => {
  await press('Tab', 'ArrowDown')
  // The focus starts on b, at index 1. Four rows keep it there, a single row clamps the index to
  // 0, and with no rows the list itself takes the focus.
  for (const names of ['abcd', 'a', '']) {
    await page.evaluate((names) => {
      keepRowFocus(list, () => {
        list.innerHTML = rowsFor(names)
      })
    }, names)
    expect(await focused()).toBe({ abcd: 'b', a: 'a', '': '' }[names])
  }
  expect(await page.evaluate(() => document.activeElement === list)).toBe(true)
})
