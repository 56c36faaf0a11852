/*
 * Drives the real menu in a browser page that all tests share. Before each test the page gets a
 * fresh input with the focus and a menu opened from it; the tests then press keys or click and
 * read the result back. Callbacks given to `evaluate` run in the page, so chosen rows leave their
 * labels in the page's global `ran`.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as contextMenu from './context-menu'
import type * as modalDialog from './modal-dialog'

declare const { openContextMenu }: typeof contextMenu
declare const { openModalDialog }: typeof modalDialog
declare global {
  var ran: string[]
}

const page = await openPageWith('widgets/context-menu', 'widgets/modal-dialog')

const focused = () => page.evaluate(() => document.activeElement?.textContent)
/**
 * Submenus carry the same class but sit inside their row, so only direct children of the body
 * count as menus.
 */
const menuCount = () => page.evaluate(() => document.querySelectorAll('body > .test-menu').length)
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key as 'Enter')
}

beforeEach(async () => {
  await page.evaluate(() => {
    window.ran = []
    const field = document.createElement('input')
    document.querySelector('#editor')!.replaceChildren(field)
    // A text field matches `:focus-visible` even when a script focuses it, so the menu starts on
    // its first enabled row, "Copy".
    field.focus()
    const row = (label: string) => ({ label, run: () => void ran.push(label) })
    openContextMenu({
      x: innerWidth,
      y: innerHeight,
      classes: { menu: 'test-menu', item: 'test-item', separator: 'test-separator' },
      rows: [
        { ...row('Cut'), enabled: false },
        row('Copy'),
        { separator: true },
        row('Paste'),
        { label: 'More', submenu: [row('Compare'), row('Copy Path')] },
      ],
    })
  })
})

// Arrow keys skip "Cut" and the separator and wrap: three downs go from "Copy" to "Paste", "More"
// and "Copy" again. In the submenu, "co" fits both rows and "cop" only "Copy Path".
test.each([
  [['Enter'], 'Copy'],
  [['ArrowDown', 'Enter'], 'Paste'],
  [['ArrowUp', 'ArrowRight', 'ArrowDown', 'Enter'], 'Copy Path'],
  [['ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter'], 'Copy'],
  [['p', 'Enter'], 'Paste'],
  [['m', 'Enter', 'c', 'o', 'p', 'Enter'], 'Copy Path'],
])('the keys %j run "%s" and restore the focus', async (keys, label) => {
  await press(...keys)
  expect(await page.evaluate(() => [ran, document.activeElement?.tagName])).toEqual([[label], 'INPUT'])
  expect(await menuCount()).toBe(0)
})

test('it stays inside the window, and a disabled row does nothing', async () => {
  const box = await page.$eval('.test-menu', (menu) => menu.getBoundingClientRect().toJSON())
  // A 1280 by 800 window less the 4 px edge.
  expect(box).toMatchObject({ right: 1276, bottom: 796 })
  // The first match is the disabled "Cut".
  await page.click('.test-item')
  expect([await menuCount(), await page.evaluate(() => ran)]).toEqual([1, []])
})

test('Escape closes the menu, not the dialog below it', async () => {
  await press('Escape')
  await page.evaluate(() => {
    openModalDialog({
      id: 'test-dialog',
      title: 'Test',
      content: [],
      onClose: () => ran.push('closed'),
    })
    const open = () =>
      openContextMenu({
        x: 0,
        y: 0,
        classes: { menu: 'test-menu', item: 'test-item', separator: 'test-separator' },
        rows: [{ label: 'One' }],
      })
    open()
    // The second call closes the first menu, so one remains.
    open()
  })
  expect([await menuCount(), await focused()]).toEqual([1, 'One'])
  await press('Escape')
  // An empty `ran` shows that the dialog has not closed yet.
  expect([await menuCount(), await page.evaluate(() => ran)]).toEqual([0, []])
  await press('Escape')
  expect(await page.evaluate(() => [ran, document.getElementById('test-dialog')])).toEqual([['closed'], null])
})
