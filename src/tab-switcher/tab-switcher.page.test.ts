/*
 * Drives the tab switcher with real key presses in a page that has real editor groups. Ctrl has to
 * stay down between steps, so the tests press and release it separately and look at the list in
 * between. Each test starts with one group and the tabs a, b and c.
 */
import { beforeEach, expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import type * as editorGroupsModule from '../editor/editor-groups'
import { openPageWith } from '../testing/open-page-with'
import type * as tabSwitcher from './tab-switcher'

declare const { createEditorGroups }: typeof editorGroupsModule
declare const { initTabSwitcher }: typeof tabSwitcher
declare global {
  var monaco: typeof codeEditor
  var groups: editorGroupsModule.EditorGroups
}

const page = await openPageWith('editor/editor-groups', 'tab-switcher/tab-switcher')
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  window.groups = createEditorGroups(document.getElementById('dock-center')!, monaco)
  // Renames play no part here, so the listener is accepted and never called.
  initTabSwitcher(groups, { onRename: () => () => {} })
})

/** The most-recently-used order is c, b, a. */
beforeEach(async () => {
  // Closes the second group that a split may have left, then all tabs, so no order carries over
  // between tests.
  await page.evaluate(() => {
    groups.closeGroup(2)
    const { tabs } = groups.activeGroup()
    for (const uri of tabs.uris()) tabs.close(uri)
  })
  await open('a', 'b', 'c')
})

/** Opens documents in the active group, or activates their tabs. */
const open = (...names: string[]) =>
  page.evaluate((names) => {
    for (const name of names) groups.openInActiveGroup(`file:///x/${name}`, name, '', 'xpp')
  }, names)

/**
 * Leaves Ctrl down on purpose. The caller must release it, or it stays held in the next test.
 */
async function pressWithControl(keys: string) {
  await page.keyboard.down('Control')
  for (const key of keys.split(' ')) await page.keyboard.press(key as 'Tab')
}
/**
 * Joins the row labels and marks the selected one with `<`. The result is empty when no list is
 * open.
 */
const chosen = () =>
  page.$$eval('.tab-switcher-row', (rows) =>
    rows.map((row) => row.firstChild!.textContent! + (row.ariaSelected ? '<' : '')).join(' '),
  )
const active = () => page.evaluate(() => groups.activeGroup().tabs.activeUri())

test('releasing Ctrl activates the previous document, and repeating it switches back', async () => {
  await pressWithControl('Tab')
  // While Ctrl is held only the selection moves; c is still the active document.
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
  // One step back from index 0 of 3 wraps to index 2, which is a.
  expect(await chosen()).toBe('c b a<')
  await page.keyboard.up('Shift')
  // Releasing Shift must not end the switch. Two steps forward from a wrap to c and then reach b.
  await pressWithControl('Tab Tab')
  expect(await chosen()).toBe('c b< a')
  await page.keyboard.press('Escape')
  await page.keyboard.up('Control')
  expect([await chosen(), await active()]).toEqual(['', 'file:///x/c'])
})

test('the list does not open for a single document', async () => {
  await page.evaluate(() => {
    for (const name of ['a', 'b']) groups.activeGroup().tabs.close(`file:///x/${name}`)
  })
  await pressWithControl('Tab')
  await page.keyboard.up('Control')
  expect(await chosen()).toBe('')
})

test('each group has its own order, and the remaining one keeps both', async () => {
  const list = async () => {
    await pressWithControl('Tab')
    const rows = await chosen()
    // Cancelling keeps the active tab, so looking at the list does not change the order.
    await page.keyboard.press('Escape')
    await page.keyboard.up('Control')
    return rows
  }
  await page.evaluate(() => groups.splitRight())
  await open('b', 'd', 'a')
  // The new group starts with c. Opening b, d and a after it gives a, d, b, c.
  expect(await list()).toBe('a d< b c')
  await page.evaluate(() => groups.groups()[0]!.editor.focus())
  expect(await list()).toBe('c b< a')
  await page.evaluate(() => groups.closeGroup(2))
  // The joined order is a, d, b, c from the second group, then c, b, a from the first. The active
  // c moves to the front and duplicates are dropped, which leaves c, a, d, b.
  expect(await list()).toBe('c a< d b')
})
