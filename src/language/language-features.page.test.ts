/*
 * Runs the language features in a browser page and checks both the messages to the server and what
 * the editor shows. One page, one editor and one set of documents serve all tests. A test puts
 * replies in `answers`, edits or triggers an action, advances the fake clock where a pause in
 * typing has to end, and then reads `calls` or the DOM. Models and `calls` are reset before each
 * test, but `answers` is not, so a test must set the replies it depends on.
 */
import { beforeEach, expect, test } from 'vitest'
import type { XppDiagnostic } from '../../host/language/channels'
import type * as codeEditor from '../editor/code-editor'
import { advanceClock, installFakeClock } from '../testing/fake-clock'
import { openPageWith } from '../testing/open-page-with'
import { statusSnapshot } from '../testing/status-snapshot'
import type * as definitionModule from './go-to-definition'
import type * as documentsModule from './language-documents'
import type * as featuresModule from './language-features'

/**
 * These are globals of the page. Callbacks given to `page.evaluate` run there and can't see this
 * module's variables, so values from here have to be passed as arguments.
 */
declare const { createLanguageDocuments }: typeof documentsModule
declare const { registerXppLanguageFeatures }: typeof featuresModule
declare const { setGoToDefinitionOpener }: typeof definitionModule
declare global {
  var followed: string[]
  var monaco: typeof codeEditor
  var editor: codeEditor.editor.IStandaloneCodeEditor
  var documents: documentsModule.LanguageDocuments
  // Settles the completion request that one test keeps pending.
  var reply: (completions: { label: string }[]) => void
  /** Opens a document the way a tab does. */
  var openDocument: (name: string, text: string) => codeEditor.editor.ITextModel
}

const page = await openPageWith(
  'language/go-to-definition',
  'language/language-documents',
  'language/language-features',
)
// Comes before the editor and the documents are created, so that their timers run on the fake
// clock.
await installFakeClock(page)
// A string, because the test runner would rewrite an `import()` in a function, and the page
// couldn't run the result.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  for (const id of ['xpp', 'xml']) monaco.languages.register({ id })
  const host = document.getElementById('editor')!
  host.style.height = '200px'
  window.editor = monaco.editor.create(host, {
    model: null,
    folding: false,
    stickyScroll: { enabled: false },
  })
  window.documents = createLanguageDocuments()
  registerXppLanguageFeatures(monaco, documents)
  // Attaching comes before showing, so that didOpen precedes any request that the editor makes for
  // the model.
  window.openDocument = (name, text) => {
    const model = monaco.editor.createModel(text, 'xpp', monaco.Uri.parse(`file:///${name}.xpp`))
    documents.attachDocument(model)
    editor.setModel(model)
    return model
  }
})

beforeEach(() =>
  page.evaluate(() => {
    // Disposing an attached model sends didClose, so `calls` can only be emptied afterwards.
    for (const model of monaco.editor.getModels()) model.dispose()
    calls.length = 0
  }),
)

/** Returns the messages sent to the server as [method, document, text or column]. */
const sent = () =>
  page.evaluate(() =>
    calls.map(([, method, params]) => {
      // A call without params or without a `textDocument` throws here, so this helper suits only
      // tests whose calls are all about documents.
      const { textDocument, contentChanges, position } = params as {
        textDocument: { uri: string; text?: string }
        contentChanges?: { text: string }[]
        position?: { character: number }
      }
      // The edits of one didChange are joined, so "cl|ass" means one message with two edits, not
      // two messages.
      const edits = contentChanges?.map(({ text }) => text).join('|')
      // With `??` the empty text of a new document is kept as ''. A message with none of the three
      // values, such as a hover without a position, ends in null once the array has left the page.
      const more = textDocument.text ?? edits ?? position?.character
      return [String(method).replace('textDocument/', ''), textDocument.uri.slice('file:///'.length), more]
    }),
  )
/**
 * Repeats the value in language-documents, which isn't exported. If that one grew, advancing the
 * clock by this much would no longer end the pause.
 */
const CHANGE_DEBOUNCE_MS = 200

test('a burst of edits is sent once, before the automatic requests that were made meanwhile', async () => {
  await page.evaluate(() => {
    const model = openDocument('a', '')
    answers['lsp.request'] = null
    for (const text of ['cl', 'ass'])
      model.applyEdits([{ range: model.getFullModelRange().collapseToEnd(), text }])
    // Not awaited: the request waits for the pause, which ends only when the clock is advanced
    // from outside this callback.
    void documents.request('textDocument/hover', model)
  })
  expect(await sent()).toEqual([['didOpen', 'a.xpp', '']])
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  // The end of the pause sends the edits first and then releases the waiting requests, so the
  // hover is about "class".
  expect(await sent()).toEqual([
    ['didOpen', 'a.xpp', ''],
    ['didChange', 'a.xpp', 'cl|ass'],
    ['hover', 'a.xpp', null],
  ])
})

test('automatic requests wait for a pause also while completions send the edits, and equal ones are sent once', async () => {
  await page.evaluate(() => {
    answers['lsp.request'] = null
    const model = openDocument('a', '')
    const type = (text: string) =>
      model.applyEdits([{ range: model.getFullModelRange().collapseToEnd(), text }])
    type('a')
    for (let reader = 0; reader < 3; reader++) void documents.request('textDocument/documentSymbol', model)
    // Sends "a" at once but doesn't end the pause, so the three symbol requests go on waiting, now
    // also for "b".
    void documents.request('textDocument/completion', model, { position: { line: 0, character: 1 } })
    type('b')
  })
  const whileTyping = [
    ['didOpen', 'a.xpp', ''],
    ['didChange', 'a.xpp', 'a'],
    ['completion', 'a.xpp', 1],
  ]
  expect(await sent()).toEqual(whileTyping)
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  // The three requests build their key after the wait, when the version is the same for all of
  // them, so they share one response.
  expect(await sent()).toEqual([
    ...whileTyping,
    ['didChange', 'a.xpp', 'b'],
    ['documentSymbol', 'a.xpp', null],
  ])
})

test('pending changes are sent before a completion request', async () => {
  await page.evaluate(() => {
    openDocument('a', 'table')
    // The labels are not in alphabetical order by `sortText`, which shows that the server's order
    // wins.
    answers['lsp.request'] = {
      isIncomplete: false,
      items: [
        { label: 'zip', kind: 5, sortText: '1' },
        { label: 'find', kind: 2, sortText: '2', detail: 'Table find()' },
      ],
    }
    editor.focus()
    editor.setPosition({ lineNumber: 1, column: 6 })
  })
  await page.keyboard.type('.')
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  await page.waitForSelector('.suggest-widget.visible .monaco-list-row')
  // The cursor was at column 6, after "table". With the dot it is at column 7, which is character
  // 6 in the zero-based protocol.
  expect(await sent()).toEqual([
    ['didOpen', 'a.xpp', 'table'],
    ['didChange', 'a.xpp', '.'],
    ['completion', 'a.xpp', 6],
  ])
  expect(
    await page.$$eval('.suggest-widget .monaco-list-row .label-name', (rows) =>
      rows.map(({ textContent }) => textContent),
    ),
  ).toEqual(['zip', 'find'])
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => editor.getValue())).toBe('table.zip')
})

test('a second colon requests the members of a type, a single one nothing', async () => {
  await page.evaluate(() => {
    openDocument('a', 'case 1')
    answers['lsp.request'] = [{ label: 'Yes' }]
    editor.focus()
    editor.setPosition({ lineNumber: 1, column: 7 })
  })
  await page.keyboard.type(': NoYes::')
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  await page.waitForSelector('.suggest-widget.visible .monaco-list-row')
  const columns = (await sent()).flatMap(([method, , column]) => (method === 'completion' ? [column] : []))
  // Character 7 is the position right after the first colon in "case 1:".
  expect(columns).not.toContain(7)
  // "case 1" has 6 characters and the typed text 9, so the request after the second colon is at
  // 15. Typing the name may cause earlier requests, hence only the last one is compared.
  expect(columns.at(-1)).toBe(15)
})

test('a word typed while the suggestions for an earlier one are loading gets its own', async () => {
  await page.evaluate(() => {
    openDocument('a', 'table')
    const late = Promise.withResolvers()
    // The request caused by the dot stays open while the rest is typed.
    answers['lsp.request'] = late.promise
    window.reply = late.resolve
    editor.focus()
    editor.setPosition({ lineNumber: 1, column: 6 })
  })
  await page.keyboard.type('.find(Cu')
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  await page.evaluate(() => {
    // Set before the old request is settled, so that the request for "Cu" gets this reply and not
    // "find".
    answers['lsp.request'] = [{ label: 'CustTable' }]
    reply([{ label: 'find' }])
  })
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  await page.waitForSelector('.suggest-widget.visible .monaco-list-row')
  expect(await page.$eval('.suggest-widget .label-name', ({ textContent }) => textContent)).toBe('CustTable')
})

test("the references list keeps the server's order of files, and tells while the index is incomplete", async () => {
  // "other" comes first both by creation and by alphabet, while the server's reply starts with
  // "own". The models exist up front because this page has no previews of unopened files.
  await page.evaluate((status) => {
    const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } }
    for (const name of ['other', 'own'])
      monaco.editor.createModel('a', 'xpp', monaco.Uri.parse(`file:///${name}`))
    openDocument('a', 'a')
    answers['lsp.request'] = ['own', 'other'].map((name) => ({ uri: `file:///${name}`, range }))
    answers['status.get'] = { ...status, lsp: { ...status.lsp, dbAttached: null } }
    editor.trigger('test', 'editor.action.referenceSearch.trigger', null)
  }, statusSnapshot)
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  // Only the rows of files can be expanded, so this leaves out the rows of the references.
  await page.waitForSelector('.ref-tree .monaco-list-row[aria-expanded]')
  const files = await page.$$eval('.ref-tree .monaco-list-row[aria-expanded] .label-name', (rows) =>
    rows.map(({ textContent }) => textContent),
  )
  expect(files).toEqual(['own', 'other'])
  expect(await page.$eval('.xpp-toast', ({ textContent }) => textContent)).toContain('still being indexed')
})

test('names in an element of another metadata folder lead to no element of the open one', async () => {
  // Gives an empty string while there is no toast, so that polling can go on instead of failing.
  const toast = () => page.$$eval('.xpp-toast', (all) => all.map(({ textContent }) => textContent).join())
  await page.evaluate((status) => {
    window.followed = []
    setGoToDefinitionOpener(monaco, async (uri) => void followed.push(uri))
    // Made by hand, since `openDocument` only creates .xpp files at the root, and this test
    // depends on the folders in the path.
    const uri = monaco.Uri.parse('file:///a/Fleet/Fleet/AxClass/Car.xml')
    const model = monaco.editor.createModel('Shared', 'xml', uri)
    documents.attachDocument(model)
    editor.setModel(model)
    const range = { start: { line: 0, character: 0 }, end: { line: 0, character: 1 } }
    answers['lsp.request'] = [{ uri: 'file:///b/Fleet/Fleet/AxClass/Shared.xml', range }]
    answers['status.get'] = status
    answers['git.metadataPath'] = null
  }, statusSnapshot)
  // The open folder's own elements aren't suggested either.
  await page.evaluate(() => {
    const members = (labels: string[]) => ({ items: labels.map((label) => ({ label })), isIncomplete: false })
    const { 'lsp.request': found } = answers
    // Replies by method: the suggested label tells whether `ownTextOnly` was sent, and other
    // requests still get the location in the other folder.
    answers['lsp.request'] = (method: string, params: object) =>
      method === 'textDocument/completion'
        ? members('ownTextOnly' in params ? ['ownMethod'] : ['methodOfNamesake'])
        : (found as object)
    editor.focus()
    editor.trigger('test', 'editor.action.triggerSuggest', null)
  })
  const suggestions = () => page.$$eval('.suggest-widget .label-name', (all) => all.map((e) => e.textContent))
  await expect.poll(suggestions).toEqual(['ownMethod'])
  for (const action of ['revealDefinition', 'referenceSearch.trigger']) {
    await page.evaluate((action) => {
      // Otherwise the toast of the first action would also satisfy the check of the second.
      for (const shown of document.querySelectorAll('.xpp-toast')) shown.remove()
      editor.trigger('test', `editor.action.${action}`, null)
    }, action)
    await expect.poll(toast).toContain("the environment of Car.xml isn't open")
  }
  expect(await page.evaluate(() => followed)).toEqual([])
  expect(await page.$('.ref-tree .monaco-list-row')).toBeNull()
  // Later tests would otherwise inherit this reply.
  await page.evaluate(() => delete answers['git.metadataPath'])
})

test('a restarted server receives the documents that are still open, in order', async () => {
  await page.evaluate(() => {
    openDocument('first', '1')
    openDocument('gone', '2').dispose()
    const model = openDocument('second', '3')
    calls.length = 0
    // Leaves an edit pending. The replay sends the whole text, "4", and discards the edit, so no
    // didChange may follow when the pause ends.
    model.setValue('4')
    documents.replayOpenDocuments()
  })
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  expect(await sent()).toEqual([
    ['didOpen', 'first.xpp', '1'],
    ['didOpen', 'second.xpp', '4'],
  ])
})

test('a closed document is released without its pending change, and untitled documents are never sent', async () => {
  await page.evaluate(() => {
    const model = openDocument('a', '')
    model.setValue('x')
    model.dispose()
    // The same URI is free again only because the first model was disposed. Its pending "x" must
    // not reach the server under this name.
    openDocument('a', 'y')
    // Has no file URI, so attaching it registers no listeners, and disposing it sends no didClose
    // either.
    const untitled = monaco.editor.createModel('', 'xpp', monaco.Uri.parse('untitled:b'))
    documents.attachDocument(untitled)
    untitled.dispose()
  })
  await advanceClock(page, CHANGE_DEBOUNCE_MS)
  expect(await sent()).toEqual([
    ['didOpen', 'a.xpp', ''],
    ['didClose', 'a.xpp', null],
    ['didOpen', 'a.xpp', 'y'],
  ])
})

test('diagnostics become the markers of their document', async () => {
  const markers = await page.evaluate(() => {
    openDocument('a', 'one\ntwo')
    const range = { start: { line: 0, character: 0 }, end: { line: 1, character: 2 } }
    const publish = (uri: string, diagnostics: XppDiagnostic[]) =>
      push('lsp.onDiagnostics', { uri, diagnostics })
    const shown = () =>
      monaco.editor
        .getModelMarkers({ owner: 'xpp' })
        .map(({ startLineNumber, startColumn, endLineNumber, endColumn, severity, source, code, message }) =>
          [startLineNumber, startColumn, endLineNumber, endColumn, severity, source, code, message].join(' '),
        )
    // No model has this URI, so its message must not show up among the markers.
    publish('file:///elsewhere.xpp', [{ range, message: 'other' }])
    publish('file:///a.xpp', [
      { range, message: 'broken' },
      { range, message: 'slow', severity: 2, source: 'xpp-bp', code: 7 },
    ])
    const before = shown()
    publish('file:///a.xpp', [])
    const cleared = shown()
    publish('file:///a.xpp', [{ range, message: 'unsaved' }])
    monaco.editor.getModels()[0]!.dispose()
    return [before, cleared, shown()]
  })
  // Zero-based 0:0 to 1:2 becomes 1 1 2 3. Without a severity the marker is an error, 8, and the
  // protocol's 2 is a warning, 4. The double space is the missing code.
  expect(markers).toEqual([['1 1 2 3 8 xpp  broken', '1 1 2 3 4 xpp-bp 7 slow'], [], []])
})
