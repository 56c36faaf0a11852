/*
 * Opens documents in a page with a workbench, edits, saves and undoes in them, and checks on which
 * present line a finding of an earlier text ends up. A finding names its text by hash, or leaves
 * the hash out. The tests share the page and its `answers`, so each uses a file of its own and
 * sets the answers that it depends on.
 */
import { textHash } from '@tarn-forge/common/text-hash'
import { expect, test } from 'vitest'
import { openWorkbenchWith } from '../testing/open-workbench-with'

const file = 'file:///aot/a.xpp'
const text = 'one\ntwo\n    three\nfour'
const page = await openWorkbenchWith('editor/moved-lines')

test('a finding follows edits, saves and Undo', async () => {
  await page.evaluate(
    (file, text) => {
      answers['file.save'] = { fsPath: '/aot/a.xpp', reindexed: 0 }
      answers['files.read'] = null
      workbench.editorGroups.openInActiveGroup(file, 'a.xpp', text, 'plaintext')
      workbench.documents.track(workbench.editorGroups.activeEditor().getModel()!)
    },
    file,
    text,
  )
  // The line break tests count on the exact range: an edit in the indentation has to move the
  // whole statement.
  const edit = (...[line, column, endLine, endColumn, text]: [number, number, number, number, string]) =>
    page.evaluate(
      (range, text) => {
        const editor = workbench.editorGroups.activeEditor()
        // Makes the edit an undo step of its own, so that a later Undo takes back this edit alone.
        editor.pushUndoStop()
        editor.executeEdits('test', [{ range: new workbench.monaco.Range(...range), text }])
      },
      [line, column, endLine, endColumn] as [number, number, number, number],
      text,
    )
  const run = (command: 'undo' | 'save') =>
    page.evaluate(async (command) => {
      const editor = workbench.editorGroups.activeEditor()
      if (command === 'undo') editor.trigger('test', 'undo', null)
      else await workbench.documents.saveEditorModel(editor.getModel()!)
    }, command)
  const present = (finding: {
    line: number
    textHash?: string
    found?: { line: number; textHash: string }
  }) =>
    page.evaluate((finding) => workbench.movedLines.atPresentLine(finding).line, {
      file,
      column: 1,
      ...finding,
    })
  // The line `three` in the text as it was opened. This finding stays the same while the document
  // changes.
  const built = { line: 3, textHash: textHash(text) }

  // Home, Enter
  await edit(3, 5, 3, 5, '\n')
  expect(await present(built)).toBe(4)
  await run('save')
  expect(await present(built)).toBe(4)
  expect(await present({ line: 4, textHash: textHash('one\ntwo\n    \nthree\nfour') })).toBe(4)

  await edit(1, 1, 5, 1, '')
  await run('save')
  await run('undo')
  // The host has looked for the line in the text without it.
  expect(await present({ line: 1, textHash: textHash('four'), found: built })).toBe(4)
})

test('a finding in a saved text follows the unsaved edits that were merged with it', async () => {
  // The callbacks run in the page and can't see these constants, so they are passed as arguments.
  const file = 'file:///aot/b.xpp'
  const merged = 'one\ntwo\nnew\nthree'
  await page.evaluate(
    (file, merged) => {
      const { documents, editorGroups } = workbench
      answers['files.read'] = null
      editorGroups.openInActiveGroup(file, 'b.xpp', 'one\ntwo\nthree', 'plaintext')
      documents.track(editorGroups.activeEditor().getModel()!)
      // Puts an unsaved empty line at the top, where the cursor of the new document is.
      editorGroups.activeEditor().trigger('test', 'type', { text: '\n' })
      answers['files.read'] = merged
      documents.refresh()
    },
    file,
    merged,
  )
  const lineOf = (finding: { line: number; textHash: string }) =>
    page.evaluate((finding) => workbench.movedLines.atPresentLine(finding).line, { file, ...finding })
  await expect.poll(() => lineOf({ line: 4, textHash: textHash(merged) })).toBe(5)
  expect(await lineOf({ line: 3, textHash: textHash('one\ntwo\nthree') })).toBe(5)
})

test('a finding in a saved text is followed while its changes wait for Redo', async () => {
  const file = 'file:///aot/d.xpp'
  const changed = 'new\none\ntwo'
  await page.evaluate(
    (file, changed) => {
      const { documents, editorGroups } = workbench
      answers['files.read'] = null
      editorGroups.openInActiveGroup(file, 'd.xpp', 'one\ntwo', 'plaintext')
      documents.track(editorGroups.activeEditor().getModel()!)
      const editor = editorGroups.activeEditor()
      editor.trigger('test', 'type', { text: '\n' })
      // Separates the two line breaks, so that Undo takes back only the second and leaves it for
      // Redo.
      editor.pushUndoStop()
      editor.trigger('test', 'type', { text: '\n' })
      editor.trigger('test', 'undo', null)
      answers['files.read'] = changed
      documents.refresh()
    },
    file,
    changed,
  )
  const lineOfTwo = () =>
    page.evaluate((file) => workbench.movedLines.atPresentLine({ file, line: 3 }).line, file)
  await expect.poll(lineOfTwo).toBe(3)
  // The document still has its own text, so the file's `new` was not merged into it.
  expect(await page.evaluate(() => workbench.editorGroups.activeEditor().getValue())).toBe('\none\ntwo')
})

test('a hit in a file is opened where unsaved edits have moved it', async () => {
  const cursor = await page.evaluate(async () => {
    const { editorGroups, opener } = workbench
    const text = 'one\ntwo\nthree'
    // `Object.assign` would accept any properties, so `satisfies` makes the compiler check the
    // names and values of the answers.
    Object.assign(answers, { 'aot.readFile': text, 'aot.root': '/aot' } satisfies typeof answers)
    await opener.openAtLine('c.xpp', 1)
    editorGroups.activeEditor().trigger('test', 'type', { text: 'new\n\n' })
    await opener.openAtLine('c.xpp', 3)
    return editorGroups.activeEditor().getPosition()
  })
  expect(cursor).toEqual({ lineNumber: 5, column: 1 })
})
