/*
 * Types into a real Monaco editor in a browser page and compares the text that results. The page
 * and its one editor are set up once and shared by the tests, while each document gets a new
 * model. Names to suggest are passed through the global `offeredNames`, which the completion
 * provider reads whenever Monaco asks it, so a test must set them before it types. Keys go through
 * the page's keyboard, so that key bindings, automatic closing and indentation run as they do for
 * a user.
 */
import { beforeEach, expect, test } from 'vitest'
import type * as codeEditor from '../editor/code-editor'
import type * as indentationModule from '../editor/code-indentation'
import type * as tokenizeModule from '../editor/tokenize-at-once'
import { openPageWith } from '../testing/open-page-with'
import type * as closingTagsModule from './closing-tags'
import type * as codeSectionsModule from './code-sections'
import type * as documentLanguagesModule from './document-languages'
import type * as suggestionKeysModule from './suggestion-keys'
import type * as xppModule from './xpp-language'

/**
 * These constants exist here for the type checker only. The callbacks that use them run in the
 * page, where the names are looked up.
 */
declare const { alignClosingTags }: typeof closingTagsModule
declare const { formatCodeSections }: typeof codeSectionsModule
declare const { beginLabelsWithoutIndentation, indentLikeSurroundingCode }: typeof indentationModule
declare const { tokenizeEditsAtOnce }: typeof tokenizeModule
declare const { registerDocumentLanguages }: typeof documentLanguagesModule
declare const { limitSuggestionKeys }: typeof suggestionKeysModule
declare const { registerXppLanguage }: typeof xppModule
/**
 * `var` makes these names properties of `window` as well, which `const` or `let` would not.
 */
declare global {
  var monaco: typeof codeEditor
  var editor: codeEditor.editor.IStandaloneCodeEditor
  var offeredNames: string[]
}

const page = await openPageWith(
  'editor/code-indentation',
  'editor/tokenize-at-once',
  'language/closing-tags',
  'language/code-sections',
  'language/document-languages',
  'language/suggestion-keys',
  'language/xpp-language',
)
// Passed as a string, the import reaches the page unchanged. Inside a function, Vitest would
// rewrite it to call a helper that the page doesn't have.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  registerXppLanguage(monaco)
  registerDocumentLanguages(monaco)
  limitSuggestionKeys(monaco)
  monaco.languages.registerCompletionItemProvider('xpp', {
    provideCompletionItems: (model, { lineNumber, column }) => {
      // The range covers the word up to the cursor, and its start is where the key commands split
      // the line. After `NoYes::No` the cursor is at column 10 and the word starts at column 8,
      // which gives `NoYes::` and `no`.
      const { startColumn, endColumn } = model.getWordUntilPosition({ lineNumber, column })
      const range = { startLineNumber: lineNumber, startColumn, endLineNumber: lineNumber, endColumn }
      return { suggestions: offeredNames.map((label) => ({ label, kind: 0, insertText: label, range })) }
    },
  })
  const host = document.getElementById('editor')!
  host.style.height = '300px'
  // Word-based suggestions would add words of the document to the offered names, and a typed word
  // could then pass for a known name.
  window.editor = monaco.editor.create(host, { model: null, wordBasedSuggestions: 'off' })
  // The helpers are attached once, while the editor has no model yet. `open` then changes the
  // model under them.
  indentLikeSurroundingCode(editor)
  beginLabelsWithoutIndentation(editor)
  tokenizeEditsAtOnce(editor)
  alignClosingTags(editor)
  formatCodeSections(editor)
})
// The `?.` is for the first test, before which no model has been set.
beforeEach(() => page.evaluate(() => editor.getModel()?.dispose()))

interface ModelWithTokens extends codeEditor.editor.ITextModel {
  tokenization: { forceTokenization(line: number): void }
}

/** Opens a document with the cursor at "|". */
const open = (text: string, language: string, fileName?: string) =>
  page.evaluate(
    (text, language, fileName) => {
      // Without a URI Monaco makes up a new one for each model, so documents without a file name
      // never clash.
      const uri = fileName ? monaco.Uri.file(fileName) : undefined
      const model = monaco.editor.createModel(text.replace('|', ''), language, uri)
      editor.setModel(model)
      editor.focus()
      // `replace` removes only the first "|", the same one that `indexOf` finds, so the offset is
      // right in the shortened text too: `a|b` becomes `ab` with the cursor between the letters.
      editor.setPosition(model.getPositionAt(text.indexOf('|')))
      // Otherwise done in idle time, until which Enter doesn't indent.
      ;(model as ModelWithTokens).tokenization.forceTokenization(model.getLineCount())
    },
    text,
    language,
    fileName,
  )
const text = () => page.evaluate(() => editor.getValue())

// Each row has the typed text, the offered names, a key to press before Enter and the expected
// text. A line break at the end means that nothing was inserted. `custT` is completed because
// `custtable` starts with it, but `salesTable` isn't, as `mysalestable` only contains it. After
// ArrowDown the selected index is above 0, which inserts `Note` although `No` is complete.
test.each([
  ['a word that is complete', 'NoYes::No', ['Note', 'No'], '', 'NoYes::No\n'],
  ['a word that no suggestion continues', 'salesTable', ['MySalesTable'], '', 'salesTable\n'],
  ['an incomplete word', 'custT', ['CustTable'], '', 'CustTable'],
  [
    'an incomplete base class',
    'class A extends SysTestC',
    ['SysTestCase'],
    '',
    'class A extends SysTestCase',
  ],
  ['a suggestion that the user selected', 'No', ['No', 'Note'], 'ArrowDown', 'Note'],
  ['the name of a new variable', 'TransDate _to', ['_total'], '', 'TransDate _to\n'],
  ['the name of a new method', 'public static void run', ['RunBase'], '', 'public static void run\n'],
  ['a new macro', '#localmacro.List', ['ListHelper'], '', '#localmacro.List\n'],
  [
    'a base class that the server does not know',
    'class A extends common',
    ['CommonX'],
    '',
    'class A extends common\n',
  ],
] as const)('Enter after %s', async (_, typed, offered, key, expected) => {
  await typeWithSuggestions(typed, offered)
  if (key) await page.keyboard.press(key)
  await page.keyboard.press('Enter')
  expect(await text()).toBe(expected)
})

// Tab also accepts a suggestion that the word only abbreviates, as `DemRenRe` shows. Otherwise it
// fills up to the next multiple of four columns: `Query` has 5 characters and gets 3 spaces, `real
// a = 1, cust` has 16 and gets 4. The `)` after `custTable` was closed automatically when `(` was
// typed.
test.each([
  ['a built-in class', 'Query', ['SysQueryBuilder'], 'Query   '],
  ['a built-in type that is no class', 'RecId', ['RefRecId'], 'RecId   '],
  ['a word of a query', 'setting', ['SettingsGroup'], 'setting '],
  ['a known name', 'CustTable', ['CustTableCube', 'CustTable'], 'CustTable   '],
  ['a keyword', 'const', ['ConstantList'], 'const   '],
  ['the name of a new variable', 'str 60 cust', ['CustTable'], 'str 60 cust '],
  ['the name of another new variable', 'real a = 1, cust', ['CustTable'], 'real a = 1, cust    '],
  ['the beginning of a name', 'CustTa', ['CustTable'], 'CustTable'],
  ['an abbreviation', 'DemRenRe', ['DemoRentalRequest'], 'DemoRentalRequest'],
  ['the beginning of a member', 'this.map', ['mapFields'], 'this.mapFields'],
  ['the beginning of an argument', 'find(a, cust', ['custTable'], 'find(a, custTable)'],
])('Tab after %s', async (_, typed, offered, expected) => {
  await typeWithSuggestions(typed, offered)
  await page.keyboard.press('Tab')
  expect(await text()).toBe(expected)
})

async function typeWithSuggestions(typed: string, offered: readonly string[]) {
  await page.evaluate((offered) => (window.offeredNames = [...offered]), offered)
  await open('|', 'xpp')
  await page.keyboard.type(typed)
  // The key bindings apply only while a suggestion has the focus. A key pressed earlier would get
  // Monaco's default handling, and the test would say nothing about them.
  await page.waitForSelector('.suggest-widget.visible .monaco-list-row.focused')
}

test('the code in an element file closes brackets and keeps its own indentation', async () => {
  await page.evaluate(() => (window.offeredNames = []))
  // The many lines with tabs outnumber those of the code, which has spaces. Indentation derived
  // from the whole document would therefore be wrong for the code.
  const markup = '\t<Name>a</Name>\n'.repeat(9)
  const before = `<AxClass>\n${markup}\t<Source><![CDATA[\n    void a()\n    {`
  const after = `\n    }\n]]></Source>\n${markup}</AxClass>`
  await open(`${before}|${after}`, 'xml')
  // The grammar and the configuration of a language are loaded for its first document.
  await page.waitForFunction(() => {
    // Each attempt types a bracket after the `{` and takes it back, so that failed attempts leave
    // nothing in the text. `{()` appears once automatic closing works.
    editor.trigger('keyboard', 'type', { text: '(' })
    const isClosed = editor.getValue().includes('{()')
    editor.trigger('', 'undo', null)
    return isClosed
  })
  await page.keyboard.type('\nif (a["b')
  await page.keyboard.press('End')
  await page.keyboard.type('\n{')
  // Removes the `}` that was closed automatically. The one typed below starts too far to the right
  // and has to move back under its `{`.
  await page.keyboard.press('Delete')
  await page.keyboard.type('\nb();\n\t}')
  const typed = `
        if (a["b"])
        {
            b();
        }`
  expect(await text()).toBe(before + typed + after)
})

test('a method typed into an element file is indented like the others', async () => {
  await page.evaluate(() => (window.offeredNames = []))
  const markup = '\t<Name>a</Name>\n'.repeat(9)
  await open(`<AxClass>\n\t\t|\n${markup}</AxClass>`, 'xml')
  await page.keyboard.type('<Method>\n<Source><![CDATA[\nvoid a()\n{\nb();')
  // Enter after `{` has moved the automatic `}` to a line of its own, which these two keys reach.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('End')
  await page.keyboard.type('\n]]></Source>\n</Method>')
  const method = `    void a()\n    {\n        b();\n    }`
  expect(await text()).toBe(
    `<AxClass>\n\t\t<Method>\n\t\t\t<Source><![CDATA[\n${method}\n]]></Source>\n\t\t</Method>\n${markup}</AxClass>`,
  )
})

test('the statements of a case are indented', async () => {
  await page.evaluate(() => (window.offeredNames = []))
  await open('switch (a)\n{\n    |\n}', 'xpp')
  // The line break follows a `case` line, so `break` goes from 4 to 8 spaces. The `::` doesn't
  // disturb this, since only a colon at the end of the line counts.
  await page.keyboard.type('case NoYes::Yes:\nbreak;')
  expect(await text()).toBe('switch (a)\n{\n    case NoYes::Yes:\n        break;\n}')
})

test.each([
  ['xpp', '|'],
  ['xml', '<Source><![CDATA[\n|\n]]></Source>'],
])('brackets in the texts and comments of %s are not closed', async (language, document) => {
  await page.evaluate(() => (window.offeredNames = []))
  // Brackets and quotes outside texts are closed automatically too, but typing the closing
  // character replaces the automatic one. A bracket closed inside a text or comment would leave a
  // surplus character.
  const typed = `info("a {b" + @'[(');\nx = '{"name": "' + name + '"}';\n/* (a\n[b */ // see a) or (b`
  await open(document, language)
  await page.keyboard.type(typed)
  expect(await text()).toBe(document.replace('|', typed))
})

test('brackets in markup are not closed', async () => {
  await open('|', 'xml')
  await page.keyboard.type('<Label>See (a [b')
  expect(await text()).toBe('<Label>See (a [b')
})

test('code outside CDATA sections, as in macro libraries, is indented', async () => {
  await open('<Source>\n|\n</Source>', 'xml')
  await page.keyboard.type('if (%1)\n{\nb("(");\n}')
  // There is a single `}`, so the brace wasn't closed automatically, yet the statement is indented
  // and the typed brace isn't.
  expect(await text()).toBe('<Source>\nif (%1)\n{\n    b("(");\n}\n</Source>')
})

test('Enter keeps the indentation of code, but not that of comments in label files', async () => {
  await page.evaluate(() => (window.offeredNames = []))
  // The first row is repeated after the label file to show that the shared editor goes back to
  // keeping the indentation.
  for (const [language, fileName, typed] of [
    ['xpp', undefined, ' a;\n b'],
    ['plaintext', '/Fleet.de.label.txt', ' a;\nb'],
    ['xpp', undefined, ' a;\n b'],
  ] as const) {
    await open(' a|', language, fileName)
    await page.keyboard.type(';\nb')
    expect(await text()).toBe(typed)
  }
})
