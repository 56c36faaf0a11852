/*
 * Drives the bookmarks through a whole workbench in a browser page: key chords and edits go in,
 * and the panel's rows and the editor's glyphs are read back. All tests share one page and its
 * local storage, so bookmarks that a test leaves behind are still there in the next one. Each test
 * begins by opening a new model under the same path, which also drops the unsaved edits of the
 * model before it.
 */
import { expect, test } from 'vitest'
import type { ShownContext } from '../../host/environment/channels'
import type { CodeEditor } from '../editor/editor-types'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

declare const { startBookmarks }: typeof start
declare global {
  var editor: CodeEditor
  var revealed: unknown[]
}

const CONTEXT: ShownContext = {
  number: 1,
  environment: { kind: 'local-onebox', name: 'Dev', metadataRoot: 'C:/AOT' },
  root: 'C:/AOT',
  otherFolder: null,
  workspace: null,
}

const page = await openWorkbenchWith('bookmarks/start')
await page.evaluate((context) => {
  // The workspace takes precedence over the root, so bookmarks are stored under C:/Fleet until the
  // last test pushes another context.
  answers['context.get'] = { ...context, workspace: 'C:/Fleet' }
  workbench.layout.toggleRightSidebar()
  window.editor = workbench.editorGroups.activeEditor()
  workbench.opener.openLocation = async (uri, line) => {
    window.revealed = [uri, line]
  }
  answers['file.save'] = { fsPath: '/aot/a.xpp', reindexed: 0 }
  startBookmarks(workbench)
}, CONTEXT)

/**
 * Joins the chip, line and preview of each row, as in "7 Ln 1 one".
 */
const rows = () =>
  page.$$eval('.bookmark', (rows) =>
    rows.map((row) => [...row.children].map(({ textContent }) => textContent).join(' ')),
  )
/**
 * Numbered glyphs have this class too. The editor draws some time after a change, so callers poll
 * this count.
 */
const glyphs = () => page.$$eval('.xpp-bookmark-glyph', (all) => all.length)
const open = (text: string) =>
  page.evaluate((text) => {
    const { monaco } = workbench
    // Monaco refuses a second model with the same URI, so the old one must go first.
    editor.getModel()?.dispose()
    const uri = monaco.Uri.file('/aot/a.xpp')
    editor.setModel(monaco.editor.createModel(text, 'plaintext', uri))
    workbench.documents.track(editor.getModel()!)
    // The chords act on the focused editor.
    editor.focus()
  }, text)

test('bookmarks are set by keys, follow their lines, and keep them after a save', async () => {
  await open('one\n\n  three')
  await toggleAt(1, '7')
  await toggleAt(3, 'K')
  expect(await rows()).toEqual(['7 Ln 1 one', '● Ln 3 three'])
  await expect.poll(glyphs).toBe(2)

  await page.evaluate(() => {
    editor.setPosition({ lineNumber: 2, column: 1 })
    editor.trigger('test', 'type', { text: 'new\nlines\n' })
  })
  expect(await rows()).toEqual(['7 Ln 1 one', '● Ln 5 three'])

  await page.evaluate(() => workbench.documents.saveEditorModel(editor.getModel()!))
  await open('one\nnew\nlines\n\n  three')
  await expect.poll(glyphs).toBe(2)
  await page.click('.bookmark:last-child')
  expect(await page.evaluate(() => revealed)).toEqual(['file:///aot/a.xpp', 5])
  await page.click('[title="Clear bookmarks in a.xpp"]')
  expect([await rows(), await page.$eval('#bookmarks-panel > div', (list) => list.textContent)]).toEqual([
    [],
    'No bookmarks',
  ])
  await expect.poll(glyphs).toBe(0)
})

test('a bookmark stays with its text if the line is joined with the one above and split again', async () => {
  await open('one\ntwo')
  await toggleAt(2, '1')
  await page.evaluate(() => {
    editor.setSelection(new workbench.monaco.Range(1, 4, 2, 1))
    editor.trigger('test', 'type', { text: ' ' })
    editor.trigger('test', 'type', { text: '\n' })
  })
  expect(await rows()).toEqual(['1 Ln 2 two'])
  await page.click('[title="Clear bookmarks in a.xpp"]')
})

const SAVED_TEXT = 'one\ntwo\nthree'
const insertLineAtTop = () =>
  page.evaluate(
    () =>
      void editor.executeEdits('test', [{ range: new workbench.monaco.Range(1, 1, 1, 1), text: 'new\n' }]),
  )
/**
 * Control stays down for both strokes of the chord. A digit toggles that numbered bookmark, and K
 * the plain one.
 */
async function toggleAt(lineNumber: number, key: '1' | '2' | '7' | 'K') {
  await page.evaluate((lineNumber) => editor.setPosition({ lineNumber, column: 1 }), lineNumber)
  await page.keyboard.down('Control')
  // The keys are sent without waiting in between, so that a busy page can't make the chord time out.
  const { keyboard } = page
  await Promise.all([keyboard.down('K'), keyboard.up('K'), keyboard.down(key), keyboard.up(key)])
  await page.keyboard.up('Control')
}

test.each([
  ['closing', () => open(SAVED_TEXT)],
  ['reverting', () => page.evaluate(() => workbench.documents.revert(editor.getModel()!))],
])(
  '%s an edited document puts its bookmarks back, including those set after the edit',
  async (_how, discard) => {
    await fakeHost(page).answer('files.read', SAVED_TEXT)
    await open(SAVED_TEXT)
    await toggleAt(2, '1')
    await insertLineAtTop()
    await toggleAt(4, '2')
    expect(await rows()).toEqual(['1 Ln 3 two', '2 Ln 4 three'])
    await discard()
    expect(await rows()).toEqual(['1 Ln 2 two', '2 Ln 3 three'])
    await page.click('[title="Clear bookmarks in a.xpp"]')
  },
)

test('bookmarks follow their lines when another program changes the file', async () => {
  await open(SAVED_TEXT)
  await toggleAt(2, '1')
  await toggleAt(3, '2')
  await fakeHost(page).answer('files.read', 'new\none\ntwo\nmore\nthree')
  // The promise is awaited further down, so that the rows can be polled while the page still waits
  // for the message.
  const isToldToOthers = page.evaluate(() => {
    document.hasFocus = () => false // That program has it.
    // A channel also receives what other channel objects of the same name post in the same page,
    // so this one can listen as another window would.
    const otherWindow = new BroadcastChannel('tarn-forge.written-files')
    workbench.documents.refresh()
    return new Promise<boolean>((resolve) => {
      otherWindow.onmessage = () => resolve(true)
      // Without a message the test fails at its expectation instead of hanging.
      setTimeout(() => resolve(false), 5000)
    })
  })
  await expect.poll(rows).toEqual(['1 Ln 3 two', '2 Ln 5 three'])
  // They must have the new text, too, before they draw the moved bookmarks.
  expect(await isToldToOthers).toBe(true)
  await open('new\none\ntwo\nmore\nthree')
  expect(await rows()).toEqual(['1 Ln 3 two', '2 Ln 5 three'])
  await page.click('[title="Clear bookmarks in a.xpp"]')
})

test('an edit made during a save does not move the stored bookmark', async () => {
  await fakeHost(page).answer('files.read', SAVED_TEXT)
  await open(SAVED_TEXT)
  await toggleAt(2, '1')
  await insertLineAtTop()
  await page.evaluate(() => {
    // As a function, the answer can edit the text while the save is still waiting for it.
    answers['file.save'] = () => {
      editor.executeEdits('test', [{ range: new workbench.monaco.Range(1, 1, 1, 1), text: 'late\n' }])
      return { fsPath: '/aot/a.xpp', reindexed: 0 }
    }
    return workbench.documents.saveEditorModel(editor.getModel()!)
  })
  expect(await rows()).toEqual(['1 Ln 4 two'])
  await open(`new\n${SAVED_TEXT}`)
  expect(await rows()).toEqual(['1 Ln 3 two'])
})

test('a bookmark that another window has set is shown where unsaved edits have moved its line', async () => {
  await open(SAVED_TEXT)
  await toggleAt(2, '1')
  await page.evaluate(() => {
    const [key, value] = Object.entries(localStorage).find(([, value]) => value.includes('a.xpp'))!
    document.querySelector<HTMLElement>('[title="Clear bookmarks in a.xpp"]')!.click()
    editor.executeEdits('test', [{ range: new workbench.monaco.Range(1, 1, 1, 1), text: 'new\n' }])
    localStorage.setItem(key, value)
    // Browsers send this event only to other windows, so it is dispatched by hand.
    dispatchEvent(new StorageEvent('storage', { key }))
  })
  expect(await rows()).toEqual(['1 Ln 3 two'])
  await open(SAVED_TEXT)
  expect(await rows()).toEqual(['1 Ln 2 two'])
  await page.click('[title="Clear bookmarks in a.xpp"]')
})

test('without a workspace folder, the bookmarks belong to the metadata root', async () => {
  await open(SAVED_TEXT)
  // This context has no workspace, so the root C:/AOT is used and the bookmarks of C:/Fleet are no
  // longer listed.
  await page.evaluate((context) => push('context.onChanged', context, true), CONTEXT)
  await toggleAt(2, '1')
  expect(await rows()).toEqual(['1 Ln 2 two'])
  const stored = await page.evaluate(() => JSON.parse(localStorage.getItem('tarn-forge.bookmarks.v1')!))
  expect(Object.keys(stored.byRoot)).toContain('C:/AOT')
})
