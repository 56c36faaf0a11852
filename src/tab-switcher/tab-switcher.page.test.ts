import { beforeEach, expect, test } from 'vitest'
import type { EditorGroups } from '../editor/editor-groups'
import type * as tabStrip from '../editor/tab-strip'
import { openPageWith } from '../testing/open-page-with'
import type * as tabSwitcher from './tab-switcher'

declare const { createTabStrip }: typeof tabStrip
declare const { initTabSwitcher }: typeof tabSwitcher
declare global {
  var tabs: tabStrip.TabStrip
}

const page = await openPageWith('editor/tab-strip', 'tab-switcher/tab-switcher')
await page.evaluate(() => {
  window.tabs = createTabStrip(document.getElementById('editor-tabs')!, {
    beforeUserClose: async () => true,
    receive() {},
  })
  const group = { tabs, editor: { focus() {} } }
  const editorGroups = {
    groups: () => [group],
    activeGroup: () => group,
    onDidCreateGroup: () => () => {},
    labelOf: (uri: string) => uri.slice('file:///x/'.length),
  } as unknown as EditorGroups
  initTabSwitcher(editorGroups, { onRename: () => () => {} })
})

/** The most-recently-used order is c, b, a. */
beforeEach(() =>
  page.evaluate(() => {
    for (const uri of tabs.uris()) tabs.close(uri)
    for (const name of ['a', 'b', 'c']) tabs.open(`file:///x/${name}`, name)
  }),
)

async function pressWithControl(keys: string) {
  await page.keyboard.down('Control')
  for (const key of keys.split(' ')) await page.keyboard.press(key as 'Tab')
}
const chosen = () =>
  page.$$eval('.tab-switcher-row', (rows) =>
    rows.map((row) => row.firstChild!.textContent! + (row.ariaSelected ? '<' : '')).join(' '),
  )
const active = () => page.evaluate(() => tabs.activeUri())

test('releasing Ctrl activates the previous document, and repeating it switches back', async () => {
  await pressWithControl('Tab')
  expect([await chosen(), await active()]).toEqual(['c b< a', 'file:///x/c'])
  await page.keyboard.up('Control')
  expect([await chosen(), await active()]).toEqual(['', 'file:///x/b'])
  await pressWithControl('Tab')
  await page.keyboard.up('Control')
  expect(await active()).toBe('file:///x/c')
})

test('the selection wraps in both directions, and Escape cancels', async () => {
  await page.keyboard.down('Shift')
  await pressWithControl('Tab')
  expect(await chosen()).toBe('c b a<')
  await page.keyboard.up('Shift')
  await pressWithControl('Tab Tab')
  expect(await chosen()).toBe('c b< a')
  await page.keyboard.press('Escape')
  await page.keyboard.up('Control')
  expect([await chosen(), await active()]).toEqual(['', 'file:///x/c'])
})

test('the list does not open for a single document', async () => {
  await page.evaluate(() => {
    for (const name of ['a', 'b']) tabs.close(`file:///x/${name}`)
  })
  await pressWithControl('Tab')
  await page.keyboard.up('Control')
  expect(await chosen()).toBe('')
})
