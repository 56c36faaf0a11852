import { expect, test } from 'vitest'
import type * as focusedView from '../commands/focused-view'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as editMenu from './edit-menu'

declare const { installEditMenu }: typeof editMenu
declare const { handleWhileFocused }: typeof focusedView

const page = await openWorkbenchWith('editor/edit-menu', 'commands/focused-view')
await page.evaluate(() => {
  installEditMenu(workbench.menus, workbench.editorGroups)
  document.getElementById('titlebar')!.innerHTML = '<button id="title">Edit</button>'
  document.getElementById('dock-left')!.innerHTML =
    '<input id="number" type="number"><input id="checkbox" type="checkbox"><button id="row">Row</button>' +
    '<section id="designer"><button id="node">Node</button><input id="name"></section>'
  handleWhileFocused(document.getElementById('designer')!, {
    'menu:edit-undo': () => document.activeElement!.id === 'node',
  })
})

const EDITOR = '.monaco-editor .native-edit-context'

test.each([
  [EDITOR, 'menu:edit-undo', 'editor'],
  [EDITOR, 'menu:edit-cut', 'editor'],
  ['#title', 'menu:edit-cut', 'editor'],
  ['#number', 'menu:edit-cut', 'field'],
  ['#number', 'menu:edit-undo', 'field'],
  ['#number', 'menu:edit-toggle-line-comment', null],
  ['#checkbox', 'menu:edit-cut', null],
  ['#row', 'menu:edit-undo', null],
  ['#node', 'menu:edit-undo', null],
  ['#name', 'menu:edit-undo', 'field'],
])('with the focus on %s, %s changes only: %s', async (selector, channel, expected) => {
  await page.evaluate(() => workbench.editorGroups.openInActiveGroup('file:///a.xpp', 'a', '', 'xpp'))
  const typeInto = async (target: string) => {
    await page.focus(target)
    await page.keyboard.type('1')
  }
  const texts = () =>
    page.evaluate(() => ({
      editor: workbench.editorGroups.activeEditor().getValue(),
      field: ['number', 'name'].map((id) => (document.getElementById(id) as HTMLInputElement).value).join(),
    }))
  for (const target of [EDITOR, '#number', '#name']) await typeInto(target)
  await page.focus(selector)
  await page.evaluate(() => {
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.select()
  })
  const before = await texts()
  await page.evaluate((channel) => push('onMenuCommand', channel, []), channel)
  const after = await texts()
  const changed = (['editor', 'field'] as const).filter((key) => before[key] !== after[key])
  expect(changed).toEqual(expected ? [expected] : [])
})

test('an editor behind a maximized panel is left alone', async () => {
  const text = await page.evaluate(() => {
    const { activeEditor } = workbench.editorGroups
    activeEditor().setValue('text')
    document.getElementById('dock-center')!.hidden = true
    ;(document.activeElement as HTMLElement).blur()
    push('onMenuCommand', 'menu:edit-cut', [])
    return activeEditor().getValue()
  })
  expect(text).toBe('text')
})
