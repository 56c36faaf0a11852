/*
 * Checks in a page with Monaco that an Enter pressed straight after the one that accepts Go to
 * Line already belongs to the text.
 */
import { expect, test } from 'vitest'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as leaveQuickInput from './leave-quick-input'

declare const { leaveQuickInputAtOnce }: typeof leaveQuickInput

const page = await openWorkbenchWith('editor/leave-quick-input')

test('Enter reaches the text right after Go to Line, also before any timer runs', async () => {
  await page.evaluate(() => {
    workbench.editorGroups.forEachEditor(leaveQuickInputAtOnce)
    workbench.editorGroups.openInActiveGroup('file:///a.xpp', 'a', 'a\nb', 'xpp')
    workbench.editorGroups.runAction('editor.action.gotoLine')
  })
  await page.waitForSelector('.quick-input-widget input:focus')
  await page.keyboard.type('2')
  // One synchronous callback leaves no gap in which a timer could run between the two keys.
  const handledByMonaco = await page.evaluate(() => {
    const pressEnter = () => {
      const key = { key: 'Enter', code: 'Enter', keyCode: 13, bubbles: true, cancelable: true }
      // True if a listener has called `preventDefault`. The element is looked up again for the
      // second key, since the first moves the focus.
      return !document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', key))
    }
    // The first one accepts the line, the second one types a line break.
    return [pressEnter(), pressEnter()]
  })
  expect(handledByMonaco).toEqual([true, false])
  expect(await page.$('.native-edit-context:focus')).not.toBeNull()
})
