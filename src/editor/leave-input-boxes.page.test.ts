/*
 * Runs Monaco in a page and checks that Enter reaches whichever of the text and the Find box has
 * the focus, even before Monaco's own timers have run. The tests share one page and one document,
 * so each starts with the text and the focus that the one before has left.
 */
import { expect, test } from 'vitest'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as leaveInputBoxes from './leave-input-boxes'

declare const { leaveInputBoxesAtOnce }: typeof leaveInputBoxes

const page = await openWorkbenchWith('editor/leave-input-boxes')
await page.evaluate(() => {
  workbench.editorGroups.forEachEditor(leaveInputBoxesAtOnce)
  workbench.editorGroups.openInActiveGroup('file:///a.xpp', 'a', 'a\nb', 'xpp')
})

test.each([
  ['Go to Line', 'editor.action.gotoLine', '.quick-input-widget input', '2', 'Enter', 13],
  ['Find', 'actions.find', '.find-widget textarea', 'a', 'Escape', 27],
])(
  'Enter reaches the text right after %s, also before any timer runs',
  async (_, action, box, text, ...key) => {
    await page.evaluate((action) => workbench.editorGroups.runAction(action), action)
    await page.waitForSelector(`${box}:focus`)
    await page.keyboard.type(text)
    // Both keys are pressed in one synchronous callback, so no timer can run between them.
    const handledByMonaco = await page.evaluate(
      (...leavingKey) => {
        const press = (key: string, keyCode: number) => {
          const event = new KeyboardEvent('keydown', {
            key,
            code: key,
            keyCode,
            bubbles: true,
            cancelable: true,
          })
          // `dispatchEvent` returns false after `preventDefault`, so true means that a listener
          // took the key. The focused element is looked up for each key, because the first one
          // moves the focus.
          return !document.activeElement!.dispatchEvent(event)
        }
        return [press(...leavingKey), press('Enter', 13)]
      },
      ...key,
    )
    // The second key types a line break.
    expect(handledByMonaco).toEqual([true, false])
    expect(await page.$('.native-edit-context:focus')).not.toBeNull()
  },
)

test('Enter in the Find box selects the next match, also if the text has had the focus for a moment', async () => {
  await page.evaluate(() => workbench.editorGroups.runAction('actions.find'))
  await page.waitForSelector('.find-widget textarea:focus')
  // Within one callback the box loses the focus and gets it back, before a timer can notice.
  await page.evaluate(() => {
    const box = document.activeElement as HTMLElement
    workbench.editorGroups.activeEditor().focus()
    box.focus()
  })
  await page.keyboard.press('Enter')
  expect(
    await page.$eval('.find-widget textarea', (box) => (box as HTMLTextAreaElement).value),
  ).not.toContain('\n')
})
