/*
 * Runs the debugger's window code in a real page against a fake host, and checks what the window
 * sends to the host and shows in the editor. Commands go in as the host's menu events, and results
 * are read from the recorded calls, the glyph decorations and the debug panel. One page serves the
 * whole run: tests build on the breakpoints, open files and host answers that earlier ones left,
 * so their order matters. Syncs are delayed, which is why most results are polled.
 */
import { expect, test } from 'vitest'
import type { BreakpointsSnapshot } from '../../host/debug/channels'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import { pause } from '../testing/pause'
import type * as start from './start'

/**
 * Exists in the page, not in the test process, so it can be called only inside the callbacks of
 * page.evaluate.
 */
declare const { startDebug }: typeof start

const URI = 'file:///aot/a.xpp'
/** The buttons of the question about unsaved text. */
const [SAVE, DONT_SAVE, CANCEL] = [0, 1, 2]
const page = await openWorkbenchWith('debug/start')
const host = fakeHost(page)
const run = (row: string) => host.push('onMenuCommand', `menu:debug-${row}`, [])
/**
 * Gives undefined until the first sync has been recorded, so that it can be polled from the start.
 */
const lastSync = async () =>
  (await host.called('debug.syncBreakpoints')).at(-1)?.[0] as BreakpointsSnapshot | undefined
/**
 * The list must have this length and order, but each breakpoint is compared only by the fields
 * given, and other files are ignored.
 */
const expectSynced = (breakpoints: object[]) =>
  expect.poll(lastSync).toMatchObject({ files: { [URI]: breakpoints } })
const shownLines = () =>
  page.evaluate(() =>
    (workbench.editorGroups.activeEditor().getModel()?.getAllDecorations() ?? [])
      .filter(({ options }) => options.glyphMarginClassName?.includes('xpp-bp-glyph'))
      .map(({ range }) => range.startLineNumber),
  )
/**
 * Replaces the host's whole store with a single breakpoint. The window notices nothing until it
 * loads again.
 */
const storeLine = (line: number) =>
  host.answer('debug.getBreakpoints', {
    ok: true,
    snapshot: { version: 1, files: { [URI]: [{ id: 'stored', line, enabled: true }] } },
  })

test('a change after a failed load is merged with the stored breakpoints', async () => {
  await page.evaluate((uri) => {
    // The first load fails, so the window doesn't know the stored breakpoints when the user makes
    // a change.
    answers['debug.getBreakpoints'] = () => Promise.reject(new Error('busy'))
    answers['debug.syncBreakpoints'] = { ok: true }
    answers['debug.state'] = {
      ok: true,
      state: { phase: 'idle', adapter: null, threadId: null, reason: null, opId: null },
    }
    startDebug(workbench)
    workbench.editorGroups.openInActiveGroup(uri, 'a.xpp', 'one\ntwo\nthree', 'plaintext')
  }, URI)
  await storeLine(3)
  await run('toggle-breakpoint')
  await expectSynced([{ id: 'stored', line: 3 }, { line: 1 }])
})

test('a logpoint replaces a condition', async () => {
  for (const row of ['conditional-breakpoint', 'logpoint']) {
    await run(row)
    // The row's name doubles as the text, and the line break submits the prompt.
    await page.keyboard.type(`${row}\n`)
  }
  await expectSynced([{ id: 'stored' }, { line: 1, logMessage: 'logpoint' }])
  // JSON leaves out undefined fields, so this fails if either the condition's key or its text,
  // 'conditional-breakpoint', is still there.
  expect(JSON.stringify(await lastSync())).not.toContain('condition')
})

test('an empty text removes a condition, and Cancel keeps it', async () => {
  await run('conditional-breakpoint')
  await page.keyboard.type('a > 1\n')
  await expectSynced([{ id: 'stored' }, { condition: 'a > 1' }])
  await run('conditional-breakpoint')
  await page.keyboard.press('Escape')
  // An empty log message must clear only the log message. If it also applied the fields that a
  // logpoint replaces, the condition would be gone from the next prompt.
  await run('logpoint')
  await page.keyboard.press('Enter')
  await run('conditional-breakpoint')
  expect(await page.$eval('#breakpoint-prompt input', ({ value }) => value)).toBe('a > 1')
  // A single Delete empties the input only because the prompt opens with its value selected.
  await page.keyboard.press('Delete')
  await page.keyboard.press('Enter')
  await expect.poll(async () => JSON.stringify(await lastSync())).not.toContain('condition')
})

test('breakpoints follow unsaved edits, but are stored with the lines of the saved file', async () => {
  // Two new lines at the top move the glyphs from 1 and 3 to 3 and 5, while the synced lines stay
  // 1 and 3.
  await page.evaluate(() => workbench.editorGroups.activeEditor().trigger('test', 'type', { text: '\n\n' }))
  await run('disable-all')
  await expectSynced([{ line: 3, enabled: false }, { line: 1 }])
  expect(await shownLines()).toEqual([3, 5])
  // Another window, which has the saved text, moves one of them.
  await storeLine(2)
  await page.evaluate(() => new BroadcastChannel('tarn-forge.breakpoints').postMessage(null))
  await expect.poll(shownLines).toEqual([4])
  await run('enable-all')
  await expectSynced([{ id: 'stored', line: 2 }])
  // The edits are discarded.
  await page.evaluate((uri) => {
    const { editor, Uri } = workbench.monaco
    // The old model has to go first, because Monaco refuses a second model with the same URI.
    workbench.editorGroups.activeEditor().getModel()?.dispose()
    const model = editor.createModel('one\ntwo\nthree', 'plaintext', Uri.parse(uri))
    workbench.editorGroups.activeEditor().setModel(model)
  }, URI)
  expect(await shownLines()).toEqual([2])
})

test('breakpoints that the host has found since the last load are loaded before the next sync', async () => {
  await page.evaluate((uri) => {
    const stored = (id: string, line: number) => ({ id, line, enabled: true })
    // The first sync is refused and changes both answers, so the load that follows finds one more
    // breakpoint and the next sync is accepted.
    answers['debug.syncBreakpoints'] = () => {
      answers['debug.syncBreakpoints'] = { ok: true }
      const files = { [uri]: [stored('stored', 3), stored('found', 2)] }
      answers['debug.getBreakpoints'] = { ok: true, snapshot: { version: 1, files } }
      return { ok: false, reason: 'not loaded' }
    }
  }, URI)
  await run('enable-all')
  // The manager waits two seconds before it tries again, longer than a poll lasts by default.
  await expect
    .poll(lastSync, { timeout: 10_000 })
    .toMatchObject({ files: { [URI]: expect.arrayContaining([expect.objectContaining({ id: 'found' })]) } })
})

test("another window's sync is loaded", async () => {
  await storeLine(2)
  await page.evaluate(() => {
    // With the log emptied, the one load counted below must come from the message.
    calls.length = 0
    new BroadcastChannel('tarn-forge.breakpoints').postMessage(null)
  })
  await expect.poll(() => host.called('debug.getBreakpoints')).toHaveLength(1)
  // The breakpoint 'found' disappears here: the window had synced it, so its absence from the
  // store counts as a removal.
  await run('enable-all')
  await expectSynced([{ id: 'stored', line: 2 }])
})

test('a logpoint is sent only with its message, and a stop does not end the typing', async () => {
  const other = 'file:///aot/b.xpp'
  await host.answer('debug.request', {
    ok: true,
    body: { stackFrames: [{ line: 1, source: { path: '/aot/b.xpp' } }] },
  })
  await host.answer('files.read', '')
  await page.evaluate(
    (uri) => workbench.editorGroups.openInActiveGroup(uri, 'b.xpp', 'one', 'plaintext'),
    other,
  )
  await run('logpoint')
  // Forces a sync while the prompt is open, to show that the unfinished logpoint isn't part of it.
  await run('enable-all')
  await page.keyboard.type('x is ')
  await host.push('debug.onEvent', { event: 'stopped', body: { threadId: 1 } })
  await page.waitForSelector('.xpp-debug-stop-line')
  await expectSynced([{ id: 'stored', enabled: true }])
  expect((await lastSync())?.files[other]).toBeUndefined()
  // The rest of the text must still land in the prompt. Had the stop moved the focus to the
  // editor, the message would end at 'x is '.
  await page.keyboard.type('{x}\n')
  await expect
    .poll(async () => (await lastSync())?.files[other])
    .toMatchObject([{ line: 1, logMessage: 'x is {x}' }])
})

test('a save stores the moved breakpoints at once, since the window may be closing', async () => {
  const callsAfterSave = await page.evaluate(async () => {
    answers['file.save'] = { fsPath: '/aot/b.xpp', reindexed: 0 }
    const editor = workbench.editorGroups.activeEditor()
    editor.setPosition({ lineNumber: 1, column: 1 })
    editor.trigger('test', 'type', { text: '\n' })
    // Emptied after the edit, so that only calls made during the save are counted. They are read
    // as soon as the save resolves, without a poll, so a sync that waited for its usual delay
    // would be missing.
    calls.length = 0
    await workbench.documents.saveEditorModel(editor.getModel()!, { overwrite: true })
    return calls.map(([name]) => name)
  })
  expect(callsAfterSave).toContain('debug.syncBreakpoints')
})

test('the breakpoints of a renamed file follow it', async () => {
  const renamed = { from: '/aot/b.xpp', to: '/aot/new.xpp' }
  await host.push('fsops.onChanged', { parent: '', renamed })
  await expect
    .poll(async () => (await lastSync())?.files)
    .toEqual({ [URI]: expect.anything(), 'file:///aot/new.xpp': [expect.objectContaining({ line: 2 })] })
})

test('a breakpoint stays with its indented statement', async () => {
  const uri = 'file:///aot/c.xpp'
  // Types over the given number of characters to the right of the column. The values are passed as
  // arguments because the callback runs in the page and can't see this scope.
  const edit = (line: number, column: number, text: string, deleted = 0) =>
    page.evaluate(
      (line, column, text, deleted) => {
        const editor = workbench.editorGroups.activeEditor()
        editor.setSelection(new workbench.monaco.Range(line, column, line, column + deleted))
        editor.trigger('test', 'type', { text })
      },
      line,
      column,
      text,
      deleted,
    )
  const expectLine = async (line: number) => expect(await shownLines()).toEqual([line])
  await host.answer('files.read', null)
  await page.evaluate((uri) => {
    workbench.editorGroups.openInActiveGroup(uri, 'c.xpp', '{\n    one();\n}', 'plaintext')
    workbench.editorGroups.activeEditor().setPosition({ lineNumber: 2, column: 1 })
  }, uri)
  await run('toggle-breakpoint')
  await edit(2, 5, '\n')
  await expectLine(3)
  // Replace the statement, then continue on the next line.
  await edit(3, 5, 'two();', 'one();'.length)
  // Column 11 is the end of 'two();', so this new line comes after the statement and must not take
  // the breakpoint along.
  await edit(3, 11, '\n')
  await expectLine(3)
})

test('a session asks about unsaved text before it starts', async () => {
  const ended = { phase: 'terminated', adapter: null, threadId: null, reason: null, opId: null } as const
  await host.push('debug.onState', ended)
  await host.answer('debug.start', { ok: false, reason: 'no adapter' })
  await host.answer('debug.unsaved', ['file:///aot/other.xpp', 'file:///b/Fleet/Fleet/AxClass/Car.xml'])
  await host.answer('git.metadataPath', null) // The class belongs to another environment.
  await host.answer('debug.save', true)
  await host.answer('debug.unbuilt', 'without the unbuilt changes in Fleet')
  await page.evaluate(() => {
    const editor = workbench.editorGroups.activeEditor()
    workbench.documents.track(editor.getModel()!)
    editor.setPosition({ lineNumber: 1, column: 1 })
    editor.trigger('test', 'type', { text: '\n\n' })
  })
  // The answer to the question is set before the command, since the question comes up while the
  // session is starting.
  const start = async (button: number) => {
    await host.answer('files.confirm', button)
    await run('start')
  }
  await start(CANCEL)
  expect(await host.called('debug.start')).toEqual([])
  await start(DONT_SAVE)
  // c.xpp is this window's own unsaved document, while other.xpp comes from the host's answer.
  await page.waitForSelector('.debug-panel ::-p-text(without the unsaved changes of c.xpp, other.xpp)')
  await page.waitForSelector('.debug-panel ::-p-text(without the unbuilt changes in Fleet)')
  await expect.poll(() => host.called('debug.start')).toHaveLength(1)
  expect((await lastSync())?.files['file:///aot/c.xpp']).toMatchObject([{ line: 2, programLine: 2 }])
  await host.answer('debug.request', {
    ok: true,
    body: { stackFrames: [{ line: 2, source: { path: '/repository/c.xpp' } }] },
  })
  await host.answer('files.documentPath', '/aot/c.xpp') // The package is linked.
  const body = { threadId: 1, reason: 'exception', text: 'Division by zero' }
  await host.push('debug.onEvent', { event: 'stopped', body })
  await page.waitForSelector('.debug-frames ::-p-text(c.xpp:5)')
  await page.waitForSelector('.debug-panel ::-p-text(Stopped by an exception: Division by zero)')
  await host.push('debug.onState', ended)

  // An element of another environment that can't be saved doesn't matter.
  await page.evaluate(() => {
    const uri = 'file:///b/Fleet/Fleet/AxClass/Car.xml'
    // Its save does nothing, so the element is still unsaved after the user has chosen Save.
    workbench.saving.addUnsavedWork(() => [{ name: 'Car', uri, version: 1, save: async () => {} }])
  })
  await start(SAVE)
  // One start is from Don't Save and one from Save; Cancel added none.
  await expect.poll(() => host.called('debug.start')).toHaveLength(2)
  expect(await page.evaluate(() => workbench.saving.unsavedNames())).toEqual(['Car'])
  expect(await host.called('debug.save')).toHaveLength(1)
})

test('Enter on a step button goes on stepping and never reaches the source', async () => {
  const showPhase = (phase: 'running' | 'paused' | 'terminated') =>
    host.push('debug.onState', { phase, adapter: null, threadId: null, reason: null, opId: null })
  const stop = () => host.push('debug.onEvent', { event: 'stopped', body: { threadId: 1 } })
  const textBefore = await page.evaluate(() => workbench.editorGroups.activeEditor().getValue())
  // The log of calls still holds the steps of earlier tests, so only the difference counts.
  const stepsBefore = (await host.called('debug.request')).filter(([command]) => command === 'next').length
  await showPhase('running')
  await stop()
  await page.locator('.debug-panel button[title^=Continue]').wait()
  await page.focus('.debug-panel button[title^=Continue]')
  await page.keyboard.press('Tab')
  // Each round presses Enter twice, once while paused and once while running. Only the first may
  // step, which makes three steps and not six.
  for (let step = 1; step <= 3; step++) {
    await pause(page)
    await page.keyboard.press('Enter')
    await showPhase('running')
    await pause(page)
    await page.keyboard.press('Enter')
    await stop()
    await page.waitForSelector('.xpp-debug-stop-line')
  }
  const steps = (await host.called('debug.request')).filter(([command]) => command === 'next')
  expect(steps).toHaveLength(stepsBefore + 3)

  // After a click into the panel, a step with its shortcut leads to the source, not to the last button.
  await page.click('.debug-call-stack h3')
  await page.keyboard.press('F10')
  await showPhase('running')
  await stop()
  await page.waitForSelector('.monaco-editor .native-edit-context:focus')
  // The session ends while the button has the focus. The Enter that follows must not add a line to
  // the source.
  await page.focus('.debug-panel button[title^="Step Over"]')
  await showPhase('terminated')
  await pause(page)
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => workbench.editorGroups.activeEditor().getValue())).toBe(textBefore)
})

test('breakpoints stay in their lines when unsaved text receives what another window has saved', async () => {
  const uri = 'file:///aot/d.xpp'
  await page.evaluate((uri) => {
    const { documents, editorGroups } = workbench
    answers['files.read'] = null
    editorGroups.openInActiveGroup(uri, 'd.xpp', 'one\ntwo\nthree\nfour', 'plaintext')
    editorGroups.activeEditor().setPosition({ lineNumber: 4, column: 1 })
    documents.track(editorGroups.activeEditor().getModel()!)
  }, uri)
  await run('toggle-breakpoint')
  await expect.poll(async () => (await lastSync())?.files[uri]).toMatchObject([{ line: 4 }])
  // Its generated id is needed for the store's answer below: with another id, the merge would see
  // a removal and a new breakpoint instead of a move.
  const [breakpoint] = (await lastSync())!.files[uri]!
  await page.evaluate(() => workbench.editorGroups.activeEditor().trigger('test', 'type', { text: '\n' }))
  await host.answer('files.read', 'new\none\ntwo\nthree\nfour')
  await host.answer('debug.getBreakpoints', {
    ok: true,
    snapshot: { version: 1, files: { [uri]: [{ ...breakpoint!, line: 5 }] } },
  })
  await page.evaluate((uri) => {
    new BroadcastChannel('tarn-forge.written-files').postMessage(uri)
    new BroadcastChannel('tarn-forge.breakpoints').postMessage(null)
    calls.length = 0
  }, uri)
  await expect.poll(() => host.called('debug.getBreakpoints')).not.toHaveLength(0)
  await expect.poll(shownLines).toEqual([6])
  await run('enable-all')
  await expect.poll(async () => (await lastSync())?.files[uri]).toMatchObject([{ line: 5 }])
  expect(await shownLines()).toEqual([6])
})
