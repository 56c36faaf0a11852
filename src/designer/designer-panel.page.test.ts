/*
 * Drives the designer panel in one browser page, with the host's answers arranged by channel name.
 * The page is started once and shared by the tests, so each test begins with `openPanel`, which
 * resets the recorded calls, the answers and the unsaved documents, then opens the session `Fuel`.
 * An answer has to be in place before the action that requests it, and it serves repeated requests
 * until it is replaced. Since effects arrive after the host has answered, the tests wait or poll
 * for what the page shows before they compare the calls.
 */
import { NAME } from '@tarn-forge/xml-metadata/designer/common-properties'
import { buildInspector, describeProperty } from '@tarn-forge/xml-metadata/designer/inspector'
import { expect, test } from 'vitest'
import type { DesignerStructuredState } from '../../host/designer/channels'
import { contextWith } from '../testing/context-with'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as start from './start'

/**
 * Types only: the callbacks of `page.evaluate` run in the browser, where these names are globals,
 * and can't use variables of the test unless they are passed as arguments.
 */
declare const { startDesigner }: typeof start
declare global {
  var finishCommand: () => void
}

/**
 * Each name is also the node's id, so `B` works as text, `nodeId` and `data-key` alike. The root
 * comes first in the tree: with A and B the rows are `Fuel (enum)`, A, B, and `.row:nth-child(3)`
 * is B.
 */
const stateWith = (names: string[], dirty = false): DesignerStructuredState => ({
  document: {
    schemaVersion: 1,
    meta: { targetKind: 'enum', targetElementName: 'Fuel', model: '', module: '' },
    properties: {},
    elements: names.map((name) => ({ id: name, name, properties: {} })),
  },
  nodeIds: ['$element', ...names],
  issues: [],
  canUndo: dirty,
  canRedo: false,
  dirty,
  revision: 0,
})

const page = await openWorkbenchWith('designer/start')
const host = fakeHost(page)
await page.evaluate(() => startDesigner(workbench))

async function openPanel(state = stateWith(['A', 'B'])) {
  await page.evaluate(() => {
    window.calls = []
    window.answers = {}
    // Unsaved text of the same file in an editor would make the panel refuse to open it, so models
    // that an earlier test left dirty are disposed of.
    for (const model of workbench.documents.dirtyModels()) model.dispose()
  })
  await host.answer('aot.root', '/aot')
  await host.answer('designer.close', { ok: true })
  const properties = ['Label', 'Help'].map((key) => describeProperty(key, key, 'string', 'design'))
  await host.answer('designer.inspector', {
    ok: true,
    inspector: buildInspector('', properties, () => undefined),
  })

  async function open(name: string, state: DesignerStructuredState) {
    const relPath = `AxEnum/${name}.xml`
    await host.answer('designer.open', { ok: true, sessionId: name, kind: 'enum', name, relPath, state })
    await page.evaluate(
      (relPath) => dispatchEvent(new CustomEvent('xpp:open-designer', { detail: { relPath } })),
      relPath,
    )
    await page.waitForSelector(`.designer-session:has([title="${relPath}"]) .property-row`)
  }
  await open('Fuel', state)
  return {
    ...host,
    open,
    texts: (selector: string) => page.$$eval(selector, (all) => all.map(({ textContent }) => textContent)),
    /** The next command gets this state when the page calls `finishCommand`. */
    delayCommand: (state: DesignerStructuredState) =>
      page.evaluate((state) => {
        // The answer is one promise, so once `finishCommand` has resolved it, later commands get
        // the same state at once. That is how `one` and `two` in the first test share it.
        answers['designer.command'] = new Promise((resolve) => {
          window.finishCommand = () => resolve({ ok: true, state })
        })
      }, state),
  }
}

const LABEL = '[data-key=Label] input'
const SAVE = '[title^="Validate and write"]'
const CLOSE = '[title="Close the designer session"]'
const ISSUES = '.designer-issues .row'

test('typing goes on while an edit is under way, and Save waits for all typed values', async () => {
  const { answer, called, delayCommand, texts } = await openPanel()
  await delayCommand(stateWith(['A', 'B'], true))
  await answer('designer.save', {
    ok: true,
    reindexed: 0,
    issues: [],
    warning: 'no index',
    state: stateWith([]),
  })
  // `one` is sent when Tab leaves its field. `two` is still uncommitted in Help when Save is
  // clicked, so the save has to wait for both commands.
  await page.type(LABEL, 'one')
  await page.keyboard.press('Tab')
  await page.keyboard.type('two')
  // A click from script leaves the focus where it is, unlike a mouse click, so the last check can
  // tell whether drawing the responses took the focus out of Help.
  await page.$eval(SAVE, (button) => (button as HTMLElement).click())
  expect(await called('designer.save')).toEqual([])

  await page.evaluate(() => finishCommand())
  await expect.poll(() => texts(ISSUES)).toEqual(['⚠ no index'])
  expect(await called('designer.command')).toMatchObject([
    [{ intent: { key: 'Label', value: 'one' } }],
    [{ intent: { key: 'Help', value: 'two' } }],
  ])
  expect(await page.$('[data-key=Help] input:focus')).not.toBeNull()
})

test('what is typed right after another node was selected does not reach the previous one', async () => {
  const { answer, called } = await openPanel()
  await answer('designer.command', { ok: true, state: stateWith(['A', 'B'], true) })
  // In one task, as when the page is too busy to show the other node in between.
  await page.evaluate((label) => {
    document.querySelector<HTMLElement>('.designer-nodes .row:nth-child(3)')!.click()
    document.querySelector<HTMLElement>(label)!.focus()
    document.execCommand('insertText', false, 'for B')
  }, LABEL)
  await page.waitForSelector('.property-grid:not([inert])')
  await page.type(LABEL, 'B\n')
  // Matching an array also compares its length, so a command with `for B`, to either node, would
  // fail this.
  await expect
    .poll(() => called('designer.command'))
    .toMatchObject([[{ intent: { nodeId: 'B', value: 'B' } }]])
})

test('a refused text stays in its field beside the message until it is accepted or discarded', async () => {
  const { answer, called, open, texts } = await openPanel()
  const valueIn = (selector: string) => page.$eval(selector, (input) => (input as HTMLInputElement).value)
  await answer('designer.command', { ok: false, reason: 'taken' })
  await page.type(LABEL, 'one\n')
  await page.waitForSelector(`${LABEL}[aria-invalid=true]`)
  await answer('designer.command', { ok: true, state: stateWith(['A', 'B'], true) })
  await page.type('[data-key=Help] input', 'help\n')
  await page.waitForSelector('.designer-dirty:not([hidden])')
  await page.click('.designer-nodes .row:nth-child(3)')
  await page.click('.designer-issues button')
  await page.waitForSelector(`${LABEL}:focus`)
  expect([await valueIn(LABEL), await texts(ISSUES)]).toEqual(['one', ['× taken']])

  // The text is unchanged since its refusal, and Enter still has to send it again: the third
  // command repeats `one`, now with an answer that accepts it.
  await page.keyboard.press('Enter')
  await expect.poll(() => texts(ISSUES)).toEqual([])
  expect(await called('designer.command')).toMatchObject([
    [{ intent: { value: 'one' } }],
    [{ intent: { value: 'help' } }],
    [{ intent: { value: 'one' } }],
  ])

  await answer('designer.command', { ok: false, reason: 'taken' })
  await page.type(LABEL, 'two\n')
  // The number says what was chosen: 0 saves, 1 goes on without saving and 2 keeps the session
  // open.
  const CANCEL = 2
  await answer('files.confirm', CANCEL)
  await page.click(CLOSE)
  await expect.poll(() => called('files.confirm')).toHaveLength(1)
  await open('Colour', stateWith(['Red']))
  // This state from the host knows nothing of `two`. The panel hands the refused values of the
  // earlier session to the new one, which puts the text back.
  await open('Fuel', stateWith(['A', 'B']))
  await page.waitForSelector(`${LABEL}[aria-invalid=true]`)
  expect(await valueIn(LABEL)).toBe('two')
  await page.click('[title="Discard the refused text"]')
  await expect.poll(() => valueIn(LABEL)).toBe('')
  expect(await texts(ISSUES)).toEqual([])
})

test('a late response for the previous file is not drawn, but its edit counts as unsaved', async () => {
  const { answer, called, delayCommand, open, texts } = await openPanel()
  await delayCommand(stateWith(['Late'], true))
  // No Enter follows, so the edit is still only in its field when Colour is opened. Opening
  // another file commits it first, which starts the delayed command for Fuel.
  await page.type(LABEL, 'one')
  await open('Colour', stateWith(['Red']))
  await page.evaluate(() => finishCommand())
  expect(await texts('.designer-nodes .row-text')).toEqual(['Colour (enum)', 'Red'])

  await answer('files.confirm', 0)
  await answer('designer.save', { ok: false, reason: 'changed on disk' })
  // Colour is on display and unchanged, so the save concerns Fuel alone: answer 0 asks for it, and
  // its failure has to keep the user from leaving.
  expect(await page.evaluate(() => workbench.saving.mayLeave())).toBe(false)
  expect(await called('designer.save')).toEqual([[{ sessionId: 'Fuel' }]])
  expect(await page.evaluate(() => document.body.textContent)).toContain(
    'could not save Fuel.xml: changed on disk',
  )
})

test('closing a dirty session asks first, and a save that fails keeps it', async () => {
  const { answer, called, texts } = await openPanel(stateWith(['A'], true))
  // 0 asks for a save, and no answer for `designer.save` is arranged, so it fails with the fake
  // host's own message.
  await answer('files.confirm', 0)
  await page.click(CLOSE)
  await expect.poll(() => texts(ISSUES)).toEqual(['× the test arranged no answer for designer.save'])

  expect(await called('designer.close')).toEqual([])

  await answer('files.confirm', 1)
  await page.click(CLOSE)
  await expect.poll(() => texts('.designer-panel')).toEqual(['Designer closed.'])
  expect(await called('designer.close')).toEqual([[{ sessionId: 'Fuel' }]])
})

test('closing a dirty session asks nothing while another window keeps it', async () => {
  const { answer, called, texts } = await openPanel(stateWith(['A'], true))
  // The panel asks the host this before it questions the user. The edits live on in the other
  // window, so closing here loses nothing.
  await answer('designer.refresh', { ok: true, isKeptByOtherWindow: true })
  await page.click(CLOSE)
  await expect.poll(() => texts('.designer-panel')).toEqual(['Designer closed.'])
  expect(await called('files.confirm')).toEqual([])
})

test('a new element is selected and ready for its name, and after Enter the next one is one key away', async () => {
  const { answer, called, texts } = await openPanel(stateWith([]))
  await answer('designer.inspector', { ok: true, inspector: buildInspector('', [NAME], () => undefined) })
  const add = async (names: string[]) => {
    await answer('designer.command', { ok: true, state: stateWith(names) })
    await page.keyboard.press('Enter')
    await page.waitForSelector('[data-key=Name] input:focus')
    expect(await texts('.designer-nodes .selected .row-text')).toEqual(names.slice(-1))
  }
  await page.focus('.designer-column .tool-button')
  await add(['A'])
  // The answer from `add` serves this command too, so the element is still called A in the next
  // state although `Red` was sent.
  await page.keyboard.type('Red\n')
  await page.waitForSelector('.designer-column .tool-button:focus')
  await add(['A', 'B'])
  expect(await called('designer.command')).toMatchObject([
    [{ intent: { kind: 'add-node' } }],
    [{ intent: { kind: 'set-property', value: 'Red' } }],
    [{ intent: { kind: 'add-node' } }],
  ])
})

test('an issue leads to the property that it is about', async () => {
  const issue = { severity: 'warning', code: 'no-help', message: 'B has no help text' } as const
  await openPanel({ ...stateWith(['A', 'B']), issues: [{ ...issue, nodeId: 'B', propertyKey: 'Help' }] })
  // Folds the property group, which is open at first. A field inside a closed group can't take the
  // focus, so the issue has to unfold it as well as select B.
  await page.click('.designer-inspector summary')
  await page.focus(ISSUES)
  await page.keyboard.press('Enter')
  await page.waitForSelector('[data-key=Help] input:focus')
  expect(await page.$eval('.designer-nodes .selected .row-text', (row) => row.textContent)).toBe('B')
})

test('the keyboard reaches rows that are not rendered yet, and their actions', async () => {
  const names = Array.from({ length: 500 }, (_, index) => `E${index}`)
  const { answer, called, texts } = await openPanel(stateWith(names))
  expect(await page.$('[data-key=E499]')).toBeNull()
  // E499 moves from index 499 to 498, so the answer is E0 to E497, then E499 and E498.
  await answer('designer.command', { ok: true, state: stateWith([...names.slice(0, 498), 'E499', 'E498']) })
  // End goes to the last row and thus gets it rendered, Tab reaches its move button and Enter
  // presses that.
  for (const key of ['End', 'Tab', 'Enter'] as const) await page.keyboard.press(key)
  await expect
    .poll(async () => (await texts('.designer-nodes .row-text')).slice(-2))
    .toEqual(['E499', 'E498'])
  expect(await called('designer.command')).toMatchObject([
    [{ intent: { kind: 'reorder', nodeId: 'E499', index: 498 } }],
  ])
  expect(await page.$('.selected[data-key=E499] [title="Move up"]:focus')).not.toBeNull()
})

test('further clicks at the place of a move button move the same node, until the pointer has left it', async () => {
  const { texts, called } = await openPanel(stateWith(['A', 'B', 'C', 'D']))
  await page.evaluate(
    (state) => {
      let names = ['A', 'B', 'C', 'D']
      answers['designer.command'] = ({ intent }) => {
        if (intent.kind !== 'reorder') throw new Error(intent.kind)
        // `index` counts after the node has been taken out: C with index 1 in ABCD gives ABD, then
        // ACBD. `names` stays in the page, so each command builds on the one before.
        names = names.filter((name) => name !== intent.nodeId).toSpliced(intent.index, 0, intent.nodeId)
        const elements = names.map((name) => ({ id: name, name, properties: {} }))
        return { ok: true, state: { ...state, document: { ...state.document, elements } } }
      }
    },
    stateWith(['A', 'B', 'C', 'D']),
  )
  const order = async () => (await texts('.designer-nodes .row-text')).slice(1).join('')
  const clickMoveUp = async (name: string) => {
    await page.hover(`[data-key=${name}]`)
    await page.click(`[data-key=${name}] [title="Move up"]`)
  }
  await clickMoveUp('C')
  await expect.poll(order).toBe('ACBD')
  const { x, y } = await page.$eval('[data-key=B] [title="Move up"]', (button) =>
    button.getBoundingClientRect().toJSON(),
  )
  // The first click moves C on to the top, CABD, and the other two have nothing left to do, hence
  // two commands in total. If the clicks went to the row under the pointer, B and C would swap
  // back and forth.
  for (let click = 0; click < 3; click++) await page.mouse.click(x + 5, y + 5)
  await expect.poll(order).toBe('CABD')
  expect(await texts('.designer-nodes .selected .row-text')).toEqual(['C'])
  expect(await called('designer.command')).toHaveLength(2)
  // Hovering D takes the pointer off that place, so the click counts for D itself: CABD becomes
  // CADB.
  await clickMoveUp('D')
  await expect.poll(order).toBe('CADB')
})

test('an element of another folder than the open one shows where it is', async () => {
  const { push, texts } = await openPanel()
  const openFolder = (root: string) =>
    page.evaluate((root) => workbench.editorGroups.setOpenFolders([root]), root)
  // The folders come first because the context push is what redraws the toolbar, and the label is
  // worked out from the folders set at that moment.
  await openFolder('/b')
  await push('context.onChanged', ...contextWith('/b'))
  expect(await texts('.designer-session .row-detail')).toContain('aot/AxEnum')
  await openFolder('/aot')
  await push('context.onChanged', ...contextWith('/aot'))
  expect(await texts('.designer-session .row-detail')).not.toContain('aot/AxEnum')
})

test('a renamed file stays open under its new name, with its unsaved edits', async () => {
  const { answer, called, push, texts } = await openPanel()
  const rename = (from: string, to: string) =>
    push('fsops.onChanged', { parent: '/aot/AxEnum', renamed: { from, to } })
  const state = stateWith(['A', 'B'])
  const relPath = 'AxEnum/Gas.xml'
  await answer('designer.open', { ok: true, sessionId: 'Gas', kind: 'enum', name: 'Gas', relPath, state })
  await rename('/aot/AxEnum/Fuel.xml', '/aot/AxEnum/Gas.xml')
  await expect.poll(() => texts('.designer-name')).toEqual(['Gas'])

  const edited = stateWith(['A', 'B'], true)
  await answer('designer.command', { ok: true, state: edited })
  await answer('designer.open', {
    ok: true,
    sessionId: 'Gas',
    kind: 'enum',
    name: 'Oil',
    relPath,
    state: edited,
  })
  // Not committed yet: the rename has to send it before the file is opened again, since the
  // response to that open replaces the view.
  await page.type(LABEL, 'typed')
  await rename('/aot/AxEnum/Gas.xml', '/aot/AxEnum/Oil.xml')
  await expect.poll(() => texts('.designer-name')).toEqual(['Oil'])
  expect(await called('designer.command')).toHaveLength(1)
})

test('a file changed by another program is loaded again with the same node selected, or reported', async () => {
  const { answer, called, push, texts } = await openPanel()
  await page.click('.designer-nodes .row:nth-child(3)')
  const file = { sessionId: 'Fuel', kind: 'enum', name: 'Fuel', relPath: 'AxEnum/Fuel.xml' } as const
  await answer('designer.refresh', { ok: true, reloaded: { ...file, state: stateWith(['New', 'B']) } })
  await push('fsops.onChanged', { parent: 'AxEnum' })
  await expect.poll(() => texts('.designer-nodes .row-text')).toEqual(['Fuel (enum)', 'New', 'B'])
  expect(await texts('.designer-nodes .selected .row-text')).toEqual(['B'])

  // What is being typed stays in its field while the file changes.
  await page.waitForSelector(LABEL)
  await page.type(LABEL, 'typ')
  const unrepeated = [6, 7].map((number) => ({ number, message: 'Not repeated.', canApply: true }))
  const changed = { ...stateWith(['Newer', 'B']), unrepeated }
  await answer('designer.refresh', { ok: true, reloaded: { ...file, state: changed } })
  await push('fsops.onChanged', { parent: 'AxEnum' })
  await expect.poll(() => texts('.designer-nodes .row-text')).toEqual(['Fuel (enum)', 'Newer', 'B'])
  await answer('designer.command', { ok: true, state: changed })
  // The field has to be the same one, still focused and with `typ` in it, because the rest is
  // typed with no new click.
  await page.keyboard.type('ed\n')
  await expect
    .poll(() => called('designer.command'))
    .toMatchObject([[{ intent: { value: 'typed', replaces: '' } }]])
  const decided = { ...stateWith(['Newer', 'B']), unrepeated: unrepeated.slice(0, 1) }
  await answer('designer.command', { ok: true, state: decided })
  // The other edit moves to the place of the decided one, under the second click.
  await page.click('.designer-unrepeated .row:last-child ::-p-text(Discard)', { count: 2, delay: 100 })
  await expect.poll(() => texts('.designer-unrepeated .row')).toHaveLength(1)
  const intent = { kind: 'decide', edit: 7, apply: false }
  // The first command is the `typed` one from above. What follows must be the decision on edit 7
  // alone; another one, for edit 6, would mean that the second click hit the row that moved up.
  expect((await called('designer.command')).slice(1)).toEqual([[{ sessionId: 'Fuel', intent }]])

  await answer('designer.refresh', { ok: true, conflict: 'changed on disk' })
  await push('fsops.onChanged', { parent: 'AxEnum' })
  await expect.poll(() => texts(ISSUES)).toEqual(['⚠ changed on disk'])

  // Without the code `conflict` a refused save is a message of its own and stands above the
  // warning about the disk.
  await answer('designer.save', { ok: false, reason: 'not saved' })
  await page.click(SAVE)
  await expect.poll(() => texts(ISSUES)).toEqual(['× not saved', '⚠ changed on disk'])

  // The refusal and the warning are the same message, also after the disk is checked again.
  await answer('designer.refresh', { ok: true, conflict: 'changed again' })
  await answer('designer.save', { ok: false, reason: 'changed again', code: 'conflict' })
  await page.click(SAVE)
  await expect.poll(() => texts(ISSUES)).toEqual(['× changed again'])
  // A check that finds no conflict clears the refusal along with the warning.
  await answer('designer.refresh', { ok: true })
  await push('fsops.onChanged', { parent: 'AxEnum' })
  await expect.poll(() => texts(ISSUES)).toEqual([])
})
