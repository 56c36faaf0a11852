/*
 * Runs the limited commands in a real Monaco editor in a page and compares the whole text
 * afterwards. Each case loads the same small XML document, runs one command and then types or
 * replaces with "n", so that every "n" in the result marks a place that the command reached. The
 * name "i" occurs in code, in tags and as element text, which shows where a command stops.
 */
import { expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import { openPageWith } from '../testing/open-page-with'
import type * as sectionCommandsModule from './section-commands'

/**
 * These are globals of the page, where the functions passed to evaluate run. The test process
 * itself has no such values.
 */
declare const { limitCommandsToSection }: typeof sectionCommandsModule
declare const monaco: typeof codeEditor
declare const editor: codeEditor.editor.IStandaloneCodeEditor

interface FindController {
  getState(): { change(state: object, moveCursor: boolean): void }
  replaceAll(): void
  selectAllMatches(): void
}

const page = await openPageWith('language/section-commands')
// Passed as a string, so that the page resolves the import and not the test runner.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  monaco.languages.register({ id: 'xml' })
  limitCommandsToSection()
  const host = document.getElementById('editor')!
  host.style.height = '300px'
  Object.assign(window, { editor: monaco.editor.create(host, { model: null }) })
})

/**
 * The first code block consists of two adjacent CDATA sections, because its code contains "]]>".
 * They must be treated as one.
 */
const TABLE = `<T xmlns:i="x">
<S><![CDATA[
int i;
b[c[i]]]]><![CDATA[> i;
]]></S>
<S><![CDATA[
i;
]]></S>
<F i:type="x">i</F>
</T>`

// The place gives the cursor: "int i" puts it 4 characters after its start, right before the
// variable. The third case also reaches the line of the closing "]]>", since its first column is
// the end of the section. Sorting does nothing with a single cursor, so only the typed letter is
// added.
test.each([
  ['changeAll', 'int i', TABLE.replace('int i', 'int n').replace('c[i]', 'c[n]').replace('> i', '> n')],
  ['selectHighlights', 'F i', TABLE.replaceAll('i:', 'n:').replace('s:i', 's:n').replace('>i<', '>n<')],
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
      // Typing goes to all cursors and replaces all selections at once.
      editor.trigger('keyboard', 'type', { text: 'n' })
      return editor.getValue()
    },
    TABLE,
    action,
    TABLE.indexOf(place) + place.lastIndexOf('i'),
  )
  expect(changed).toBe(expected)
})

// The lookahead matches "i" in code and element text, but not before "=" or ":" in tags. A match
// that begins with the "<" itself doesn't count as inside the tag, so it is replaced. "F" occurs
// only in tags, so nothing is selected.
test.each([
  ['replaceAll', 'i', TABLE.replace(/i(?=[ ;\]<])/g, 'n')],
  ['replaceAll', '<F i', TABLE.replace('<F i', 'n')],
  ['selectAllMatches', 'i', TABLE.replace(/i(?=[ ;\]<])/g, 'n')],
  ['selectAllMatches', 'F', TABLE],
] as const)('%s of "%s" changes no names in tags', async (command, searchString, expected) => {
  const changed = await page.evaluate(
    async (text, command, searchString) => {
      editor.setModel(monaco.editor.createModel(text, 'xml'))
      await editor.getAction('editor.action.startFindReplaceAction')!.run()
      const find = editor.getContribution('editor.contrib.findController') as unknown as FindController
      find.getState().change({ searchString, replaceString: 'n', wholeWord: true }, false)
      find[command]()
      // Without a selection, typing would insert a letter at the cursor and spoil the comparison.
      if (!editor.getSelection()!.isEmpty()) editor.trigger('keyboard', 'type', { text: 'n' })
      return editor.getValue()
    },
    TABLE,
    command,
    searchString,
  )
  expect(changed).toBe(expected)
})

test('Replace All changes no names in tags either if there are tens of thousands of matches', async () => {
  // So many matches make the find widget replace them in the text as a whole, which has to be
  // redirected to the filtered way.
  const many = TABLE.replace('i;', 'i;'.repeat(20_000))
  const changed = await page.evaluate(async (text) => {
    editor.setModel(monaco.editor.createModel(text, 'xml'))
    await editor.getAction('editor.action.startFindReplaceAction')!.run()
    const find = editor.getContribution('editor.contrib.findController') as unknown as FindController
    find.getState().change({ searchString: 'i', replaceString: 'n', wholeWord: true }, false)
    find.replaceAll()
    return editor.getValue()
  }, many)
  expect(changed).toBe(many.replace(/i(?=[ ;\]<])/g, 'n'))
})
