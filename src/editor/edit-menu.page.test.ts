/*
 * Runs the Edit menu's handlers in a real page and checks which text a menu command changes, given
 * where the focus is. The setup adds a title button, fields and a view with its own undo handler
 * around the editor. All tests share this one page, so documents, typed text and hidden elements
 * carry over from one test to the next, and their order matters.
 */
import { expect, test } from 'vitest'
import type * as focusedView from '../commands/focused-view'
import type * as filePreviews from '../language/file-previews'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as editMenu from './edit-menu'

/**
 * These names exist only in the page, where the evaluated callbacks run, so they are declared here
 * just for their types.
 */
declare const { installEditMenu }: typeof editMenu
declare const { handleWhileFocused }: typeof focusedView
declare const { provideFilePreviews }: typeof filePreviews

const page = await openWorkbenchWith('editor/edit-menu', 'commands/focused-view', 'language/file-previews')
await page.evaluate(() => {
  installEditMenu(workbench.menus, workbench.editorGroups)
  document.getElementById('titlebar')!.innerHTML = '<button id="title">Edit</button>'
  document.getElementById('dock-left')!.innerHTML =
    '<input id="number" type="number"><input id="checkbox" type="checkbox"><button id="row">Row</button>' +
    '<section id="designer"><button id="node">Node</button><input id="name"></section>'
  // Claims undo only while the node has the focus. For the name field it returns false, and the
  // command goes on to the field.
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
  // Typing first gives the editor and both fields something to undo or cut, whichever of them the
  // case focuses.
  for (const target of [EDITOR, '#number', '#name']) await typeInto(target)
  await page.focus(selector)
  // Cutting from a field needs a selection, whereas the editor cuts the whole line without one.
  await page.evaluate(() => {
    if (document.activeElement instanceof HTMLInputElement) document.activeElement.select()
  })
  const before = await texts()
  await page.evaluate((channel) => push('onMenuCommand', channel, []), channel)
  const after = await texts()
  // Comparing both texts also shows that the one not expected to change stayed the same.
  const changed = (['editor', 'field'] as const).filter((key) => before[key] !== after[key])
  expect(changed).toEqual(expected ? [expected] : [])
})

test('with the focus in a preview or its list, no open document changes', async () => {
  await page.evaluate(() => {
    const { monaco, editorGroups } = workbench
    provideFilePreviews(monaco, { readFile: () => Promise.reject(new Error()), isOpen: () => true })
    const uri = monaco.Uri.parse('file:///shown.xpp')
    const provideDefinition = () => ({ uri, range: new monaco.Range(1, 1, 1, 2) })
    monaco.languages.registerDefinitionProvider('xpp', { provideDefinition })
    for (const name of ['shown', 'behind']) {
      editorGroups.openInActiveGroup(`file:///${name}.xpp`, name, name, 'xpp')
      // Gives each document an undo step, so a misdirected undo would show up in its text.
      editorGroups.activeEditor().trigger('keyboard', 'type', { text: 'typed' })
    }
    // The definition lies in the other document, so the preview shows "shown" while "behind" stays
    // the active one.
    editorGroups.runAction('editor.action.peekDefinition')
  })
  await page.waitForSelector('.preview .view-line ::-p-text(shown)')
  for (const selector of ['.preview .native-edit-context', '.ref-tree .monaco-list']) {
    await page.focus(selector)
    await page.keyboard.type('x')
    const result = await page.evaluate(() => {
      for (const row of ['undo', 'cut', 'toggle-line-comment']) push('onMenuCommand', `menu:edit-${row}`, [])
      const { editorGroups, monaco } = workbench
      const texts = monaco.editor.getModels().map((model) => model.getValue())
      return [editorGroups.focusedEditor().getModel()!.uri.path, ...texts]
    })
    // The first text is that of a.xpp, which the cases above opened and edited, so only its type
    // is checked.
    expect(result).toEqual(['/shown.xpp', expect.any(String), 'typedshown', 'typedbehind'])
  }
})

test('an editor behind a maximized panel is left alone', async () => {
  const text = await page.evaluate(() => {
    const { activeEditor } = workbench.editorGroups
    activeEditor().setValue('text')
    // With the focus on the body, the cut depends on whether the editor is visible. The dock stays
    // hidden afterwards, which would affect any test added below.
    document.getElementById('dock-center')!.hidden = true
    ;(document.activeElement as HTMLElement).blur()
    push('onMenuCommand', 'menu:edit-cut', [])
    return activeEditor().getValue()
  })
  expect(text).toBe('text')
})
