import { expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import { openPageWith } from '../testing/open-page-with'
import type * as sectionCommandsModule from './section-commands'

declare const { limitCommandsToSection }: typeof sectionCommandsModule
declare const monaco: typeof codeEditor
declare const editor: codeEditor.editor.IStandaloneCodeEditor

const page = await openPageWith('language/section-commands')
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  monaco.languages.register({ id: 'xml' })
  limitCommandsToSection()
  const host = document.getElementById('editor')!
  host.style.height = '300px'
  Object.assign(window, { editor: monaco.editor.create(host, { model: null }) })
})

const TABLE = `<T xmlns:i="x">
<S><![CDATA[
int i;
b[c[i]]]]><![CDATA[> i;
]]></S>
<S><![CDATA[
i;
]]></S>
<F i:type="x" />
</T>`

test.each([
  ['changeAll', 'int i', TABLE.replace('int i', 'int n').replace('c[i]', 'c[n]').replace('> i', '> n')],
  ['selectHighlights', 'F i', TABLE.replaceAll('i:', 'n:').replace('s:i', 's:n')],
  ['addCursorsToBottom', '\ni;', TABLE.replace('\ni;\n]', '\nni;\nn]')],
  ['sortLinesAscending', 'int i', TABLE.replace('int i', 'int ni')],
])('%s at "%s" changes only its own section or the markup', async (action, place, expected) => {
  const changed = await page.evaluate(
    async (text, action, offset) => {
      const model = monaco.editor.createModel(text, 'xml')
      editor.setModel(model)
      editor.focus()
      editor.setPosition(model.getPositionAt(offset))
      await editor.getAction(`editor.action.${action}`)!.run()
      editor.trigger('keyboard', 'type', { text: 'n' })
      return editor.getValue()
    },
    TABLE,
    action,
    TABLE.indexOf(place) + place.lastIndexOf('i'),
  )
  expect(changed).toBe(expected)
})
