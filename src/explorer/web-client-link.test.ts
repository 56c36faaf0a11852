/*
 * Pins which menu item a form's link uses: one with the form's own name wins whatever its case,
 * duplicates count once, and otherwise the first by name is taken, with a note.
 */
import { expect, test } from 'vitest'
import { webClientLink } from './web-client-link'

test.each([
  ['AxTable My Table&X', [], '?mi=SysTableBrowser&tableName=My%20Table%26X'],
  ['AxMenuItemDisplay Cust?', [], '?mi=Cust%3F'],
  ['AxForm CustTable', ['CustTableListPage', 'custtable'], '?mi=custtable'],
  ['AxForm Item', ['ItemCard', 'ItemCard'], '?mi=ItemCard'],
  [
    'AxForm Item',
    ['ItemB', 'ItemA'],
    '?mi=ItemA',
    'several display menu items target this form; using ItemA',
  ],
])('%s with the menu items %j', (element, menuItems, query, note?: string) => {
  // The capture group keeps the rest in one piece, so `AxTable My Table&X` gives the name `My
  // Table&X`.
  const [type, name] = element.split(/ (.*)/) as [string, string]
  expect(webClientLink('https://vm', { type, name }, menuItems)).toEqual({
    ok: true,
    url: `https://vm/${query}`,
    note,
  })
})

test('a form without a menu item has no link', () => {
  // The last argument marks the index as incomplete, which changes the reason.
  const unknown = webClientLink('https://vm', { type: 'AxForm', name: 'Item' }, [], false)
  expect(unknown).toMatchObject({ reason: expect.stringContaining('once the index is complete') })
  expect(webClientLink('https://vm', { type: 'AxForm', name: 'Item' })).toEqual({
    ok: false,
    reason:
      'no display menu item targets form Item — the web client can only open forms through a display menu item (create one first)',
  })
})
