/*
 * Tests the element explorer in a real page with a faked host and a faked clock. Before each test
 * the page is reloaded, the host's default answers are set and a new explorer is created, so a
 * test only replaces the answers that it needs changed. The helpers act on rows and menu items by
 * their exact text and let the page settle afterwards. Delayed work such as a search or a reload
 * runs only when a test advances the clock.
 */
import type { ElementHandle } from 'puppeteer-core'
import { beforeEach, expect, test } from 'vitest'
import { advanceClock, installFakeClock, settle } from '../testing/fake-clock'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import { projectDetail } from '../testing/project-detail'
import { searchHit as hit } from '../testing/search-hit'
import type * as explorer from './aot-explorer'

declare const { createAotExplorer }: typeof explorer
declare global {
  // Has to be `var`: only that makes the name a property of `window` for TypeScript.
  var opened: unknown[][]
}

const page = await openPageWith('explorer/aot-explorer')

const element = (name: string, type = 'AxEnum') => ({
  name,
  type,
  model: 'Fleet',
  file_path: `Fleet/FleetModel/${type}/${name}.xml`,
})
/**
 * The types are deliberately not in the order of the tree, and one of them has an empty model
 * name, which the tree shows as "(root)".
 */
const summary = (enums: number, root = '/aot') => ({
  ready: true,
  root,
  modelTypes: [
    { model: 'Fleet', type: 'AxTable', count: 1 },
    { model: 'Fleet', type: 'AxEnum', count: enums },
    { model: '', type: 'AxEdt', count: 1 },
  ],
})

const { answer, push, called } = fakeHost(page)
/**
 * Returns the texts of the displayed items from top to bottom. Items that are in the document but
 * hidden, as in a collapsed node, are left out.
 */
const rows = () =>
  page.$$eval('#aot-tree [role=treeitem]', (all) =>
    all.filter((row) => row.checkVisibility()).map((row) => row.textContent),
  )
/**
 * Takes the first row with exactly this text, including a count such as "AxEnum (1500)". Without a
 * match there is no element, and the click that follows throws.
 */
const row = async (text: string) => {
  const found = await page.evaluateHandle(
    (text) => [...document.querySelectorAll('#aot-tree .row')].find((row) => row.textContent === text)!,
    text,
  )
  return found.asElement() as ElementHandle<Element>
}
const click = async (text: string, button: 'left' | 'right' = 'left') => {
  await (await row(text)).click({ button })
  await settle(page)
}
/**
 * Disabled items are put in parentheses, so one comparison covers the texts, their order and their
 * state.
 */
const menu = (id = 'aot-context-menu') =>
  page.$$eval(`#${id} .aot-context-item`, (rows) =>
    rows.map((row) => (row.ariaDisabled ? `(${row.textContent})` : row.textContent)),
  )
const choose = async (label: string) => {
  await page.evaluate((label) => {
    const rows = document.querySelectorAll<HTMLElement>('.aot-context-item')
    ;[...rows].find((row) => row.textContent === label)!.click()
  }, label)
  await settle(page)
}
/**
 * Must not be shorter than the delay in the explorer, or the search would not have started when a
 * test looks at its result.
 */
const SEARCH_DEBOUNCE_MS = 250
const search = async (text: string) => {
  // The triple click selects the old query, so that typing replaces it.
  await page.click('#aot-search', { count: 3 })
  await page.keyboard.type(text)
  await advanceClock(page, SEARCH_DEBOUNCE_MS)
}

/**
 * As with the search delay, a value below the explorer's own would leave the reload pending.
 */
const RELOAD_DEBOUNCE_MS = 100
const notifyIndexed = async () => {
  await push('aot.onIndexed', { background: true })
  await advanceClock(page, RELOAD_DEBOUNCE_MS)
}

beforeEach(async () => {
  // Discards the explorer, its timers and the globals of the previous test, so everything below
  // has to be set up again, and in this order: clock and answers before the explorer that uses
  // them.
  await page.reload()
  await installFakeClock(page)
  // Given as a string, the import is evaluated in the page as it stands. The module's exports
  // become globals there, as declared above.
  await page.evaluate(`import('/explorer/aot-explorer.ts').then((all) => Object.assign(window, all))`)
  await answer('workspace.get', { root: null, name: null })
  await answer('aot.summary', summary(1500))
  await answer('aot.elements', { ready: true, elements: [element('Fuel'), element('Gear')] })
  await answer('aot.searchQuery', { hits: [], partial: false })
  await answer('projects.state', { ok: true, workspaceRoot: null, projects: [], active: null })
  await answer('projects.addElement', { ok: true })
  await answer('webLinks.open', { ok: true })
  await answer('activeModel.get', { activeModel: null, source: null })
  await answer('webLinks.base', { ok: true, baseUrl: 'https://vm', source: 'profile' })
  await page.evaluate(() => {
    window.opened = []
    const open = async (...place: unknown[]) => void opened.push(place)
    // All three callbacks record their arguments in `opened`, so a test can see what would have
    // been opened, and at which line.
    const { element } = createAotExplorer({ openAtLine: open, openNewElement: open, openWorkspaceFile: open })
    element.style.height = '700px'
    document.querySelector('#dock-left')!.replaceChildren(element)
  })
  await settle(page)
})

test('models hold types, and a type lists its elements when it opens', async () => {
  expect(await rows()).toEqual(['(root)', 'Fleet'])
  await click('Fleet')
  await click('AxEnum (1500)')
  expect(await rows()).toEqual([
    '(root)',
    'Fleet',
    'AxEnum (1500)',
    'Fuel',
    'Gear',
    '… 1498 more (use search)',
    'AxTable (1)',
  ])
  // The elements are requested only when the type opens. The host returned 2 of the 1500 that the
  // summary counts, hence the row for 1498 more.
  expect(await called('aot.elements')).toEqual([[{ model: 'Fleet', type: 'AxEnum', limit: 1000 }]])
  await click('Gear')
  // A click in the tree passes no line, unlike a click on a search hit.
  expect(await page.evaluate(() => opened)).toEqual([['Fleet/FleetModel/AxEnum/Gear.xml', null, false]])
})

test('a reload keeps expanded nodes; a new root starts collapsed', async () => {
  await click('Fleet')
  await click('AxEnum (1500)')
  // The count now equals the number of elements returned, so the row for further elements
  // disappears.
  await answer('aot.summary', summary(3))
  await answer('aot.elements', {
    ready: true,
    elements: ['Fuel', 'Gauge', 'Gear'].map((name) => element(name)),
  })
  await notifyIndexed()
  expect(await rows()).toEqual(['(root)', 'Fleet', 'AxEnum (3)', 'Fuel', 'Gauge', 'Gear', 'AxTable (1)'])

  // A summary that is not ready must not empty the tree; the rows of the last complete one stay.
  await answer('aot.summary', { ...summary(0), ready: false })
  await notifyIndexed()
  expect(await rows()).toContain('Gauge')
  // Nodes of another root are not the same ones, even if their names are, so their expansion is
  // not carried over.
  await answer('aot.summary', summary(3, '/other'))
  await notifyIndexed()
  expect(await rows()).toEqual(['(root)', 'Fleet'])
})

test('the two notifications that follow a save cause one reload', async () => {
  // Forgets the summary that was requested when the explorer was created.
  await page.evaluate(() => void calls.splice(0))
  await push('aot.onIndexed', { background: true })
  await page.evaluate(() => dispatchEvent(new CustomEvent('xpp:aot-reload')))
  // Far longer than the delay, so a second reload would have happened by now and be counted.
  await advanceClock(page, 1000)
  expect(await called('aot.summary')).toHaveLength(1)
})

test('focusing the window rescans the metadata, and a failed rescan can be retried', async () => {
  // Replaces the page's time before the event, so the test decides how long ago the last scan
  // seems to be.
  const focusWindow = async (now: number) => {
    await page.evaluate((now) => {
      performance.now = () => now
      dispatchEvent(new Event('focus'))
    }, now)
    await settle(page)
  }
  await focusWindow(0)
  // No time seems to have passed since the explorer was created, so this focus causes no rescan.
  expect(await called('aot.reindex')).toEqual([])
  await click('Fleet')
  // Set in the page, because a function cannot be passed there as an argument.
  await page.evaluate(() => {
    answers['aot.reindex'] = () => Promise.reject(new Error('the folder is away'))
  })
  await focusWindow(60_000)
  expect(await called('aot.reindex')).toEqual([[]])
  // The expanded model has to survive both the failed rescan and the successful one.
  const open = ['(root)', 'Fleet', 'AxEnum (1500)', 'AxTable (1)']
  expect(await rows()).toEqual(['the folder is away', 'Try again', ...open])
  await answer('aot.reindex', {})
  await pause(page)
  await click('Try again')
  // The message and its retry row are gone once a rescan has succeeded.
  expect(await rows()).toEqual(open)
})

test('typing searches once, and the field decides what the tree shows', async () => {
  // Has a line break, a tab and blanks in a row, which the result row has to reduce to a single
  // blank.
  const snippet = 'return\n\t  null;'
  await answer('aot.searchQuery', {
    hits: [hit('Gear'), hit('Fuel', { subelement: { name: 'Gas', type: 'AxEnumValue' }, snippet, line: 7 })],
    partial: true,
    error: 'odd filter',
  })
  await search('code:"null"')
  // Typing the eleven characters led to a single request, since the delay had not passed in
  // between.
  expect(await called('aot.searchQuery')).toEqual([['code:"null"', 500]])
  // Both notes stand above the hits and do not replace them. The two hits share a model and a
  // type, so they share a heading.
  expect(await rows()).toEqual([
    'source index still building — results may be partial',
    'search unavailable: odd filter',
    'Fleet / AxEnum (2)',
    'Gear',
    'Fuel › Gas value — return null;',
  ])
  await page.focus('#aot-search')
  // Two presses lead from the search field to the second hit, so the notes and the heading are not
  // stops on the way.
  for (const key of ['ArrowDown', 'ArrowDown'] as const) await page.keyboard.press(key)
  expect(await page.$eval(':focus', ({ textContent }) => textContent)).toContain('Fuel › Gas')
  await click('Fuel › Gas value — return null;')
  expect(await page.evaluate(() => opened)).toEqual([['Fuel.xml', 7, false]])

  // Exactly as many hits as were requested, so there may be more, and the last row says so.
  await answer('aot.searchQuery', { hits: Array.from({ length: 500 }, () => hit('Gear')), partial: false })
  await search('gear')
  expect((await rows()).at(-1)).toBe(
    'showing first 500 matches — refine with name: type: model: property: code:',
  )
  await answer('aot.searchQuery', { hits: [], partial: false })
  // A plain query without a match offers the same text as a search in the code.
  await search('gearr')
  expect(await rows()).toEqual(['no matches', 'Search the code: code:"gearr"'])
  // A blank query ends the search and brings the tree back.
  await search(' ')
  expect(await rows()).toEqual(['(root)', 'Fleet'])
})

// A model name with a blank is quoted, as it would otherwise end at the blank. An empty type or
// model adds no filter.
test.each([
  [
    { name: 'CustTable', axType: 'AxTable', model: 'Fleet Management' },
    'name:CustTable type:AxTable model:"Fleet Management"',
  ],
  [{ name: 'CustTable', axType: '', model: '' }, 'name:CustTable'],
])('revealing %j searches for %s and highlights the first hit', async (detail, query) => {
  await answer('aot.searchQuery', { hits: [hit('CustTable'), hit('CustTableX')], partial: false })
  await page.evaluate((detail) => {
    // An event without a name must be ignored; the single recorded search below proves that.
    dispatchEvent(new CustomEvent('xpp:aot-reveal-element', { detail: {} }))
    dispatchEvent(new CustomEvent('xpp:aot-reveal-element', { detail }))
  }, detail)
  await settle(page)
  expect(await called('aot.searchQuery')).toEqual([[query, 500]])
  expect(await page.$$eval('.aot-reveal-hit', (rows) => rows.map((row) => row.textContent))).toEqual([
    'CustTable',
  ])
})

// Without an active project the extension item is still listed, but disabled.
test('the element menu of an enum, without projects', async () => {
  await click('Fleet')
  await click('AxEnum (1500)')
  await click('Fuel', 'right')
  expect(await menu()).toEqual(['Open Fuel', 'Open Designer for Fuel', '(Create Extension in Project)'])
  await click('AxEnum (1500)', 'right')
  expect(await menu()).toEqual(['New Enum (Wizard)…'])
})

// The project's model is "fleet" and the element's is "Fleet", so the names have to be compared
// without regard to case.
test('a table with an active project can be extended in it and added to projects of its model', async () => {
  const project = (name: string, model = 'fleet') => ({
    name,
    model,
    relPath: `${name}.rnrproj`,
    elementCount: 0,
  })
  await answer('aot.elements', { ready: true, elements: [element('Car', 'AxTable')] })
  await answer('activeModel.get', { activeModel: 'fleet', source: 'project', projectName: 'Zoo' })
  const [ant, bee, zoo] = [project('Ant'), project('Bee', 'Other'), project('Zoo')]
  await answer('projects.state', {
    ok: true,
    workspaceRoot: '/w',
    projects: [ant, bee, zoo],
    active: projectDetail(zoo),
  })
  await click('Fleet')
  await click('AxTable (1)')
  await click('Car', 'right')
  // The slice skips the six items that do not depend on projects. The active project comes first
  // although it is listed last, and Bee is missing because it holds another model.
  expect((await menu()).slice(6)).toEqual([
    'Create Extension in Project "Zoo"',
    'Add to Zoo (active)',
    'Add to Zoo (active) ▸ Table folder',
    'Add to Ant',
    'Add to Ant ▸ Table folder',
    'Open table browser',
    'Copy web-client link',
  ])
  await choose('Add to Ant ▸ Table folder')
  expect(await called('projects.addElement')).toEqual([
    [{ relPath: 'Ant.rnrproj', name: 'Car', axType: 'AxTable', folder: 'Table' }],
  ])
  expect(await page.$eval('.xpp-toast', (toast) => toast.textContent)).toBe('Car added to the project')

  // Now the active project itself holds another model. It stays in the menu as a disabled item
  // that gives the reason.
  await answer('projects.state', {
    ok: true,
    workspaceRoot: '/w',
    projects: [bee],
    active: projectDetail(bee),
  })
  await click('Car', 'right')
  expect(await menu()).toContain(
    '(Add to Bee — Fleet is not the project model (Other); a project holds one model)',
  )

  // A project without a model can take no elements, which both items have to explain.
  const ofVisualStudio = { ...bee, model: '' }
  await answer('activeModel.get', { activeModel: null, source: null })
  await answer('projects.state', {
    ok: true,
    workspaceRoot: '/w',
    projects: [ofVisualStudio],
    active: projectDetail(ofVisualStudio),
  })
  await click('Car', 'right')
  expect((await menu()).slice(6, 8)).toEqual([
    '(Create Extension in Project "Bee" (the project file has no XppModel property))',
    '(Add to Bee — the project file has no XppModel property)',
  ])
})

test('the events of a table extension are those of its table', async () => {
  const extension = element('CustTable.Fleet', 'AxTable')
  // The host's answer places the extension below the table type, which spares the test a summary
  // with a type of its own.
  await answer('aot.elements', { ready: true, elements: [{ ...extension, type: 'AxTableExtension' }] })
  await answer('events.list', {
    ok: true,
    ready: false,
    partial: true,
    kind: 'table',
    frameworkEvents: [{ name: 'onInserted', eventType: 'Inserted', argsType: null, sourceMethod: 'insert' }],
    delegates: [{ name: 'priced', isStatic: true, signature: '', params: [] }],
  })
  await answer('events.findHandlers', {
    ok: true,
    partial: false,
    hits: [{ methodName: 'onInsert', filePath: 'b.xml', line: 3 }],
  })
  await click('Fleet')
  await click('AxTable (1)')
  // A click on the row itself would open the element's file; the chevron unfolds it.
  await page.click('li > .tree-chevron')
  await click('Events')
  // An event without an arguments type is marked "(sender only)". Both entries appear although the
  // answer is flagged as partial.
  expect((await rows()).slice(-2)).toEqual(['onInserted (sender only)', 'priced (delegate)'])

  await click('onInserted (sender only)', 'right')
  await choose('Find event handlers (onInserted)')
  // The target is the table, "CustTable" from "CustTable.Fleet", and the event is given by its
  // type "Inserted", not by the displayed name "onInserted".
  expect(await called('events.findHandlers')).toEqual([
    [{ attribute: 'DataEventHandler', target: 'CustTable', event: 'Inserted' }],
  ])
  // The first row is a disabled heading, which still names the extension.
  expect(await menu('aot-event-handlers')).toEqual([
    '(Handlers for CustTable.Fleet › onInserted)',
    'onInsert — b.xml',
  ])
  // Closes the list of handlers before the next menu is opened.
  await page.keyboard.press('Escape')
  await click('priced (delegate)', 'right')
  await choose('Copy event handler method (priced (delegate))')
  // Only the request is checked here. It names the table instead of the extension, and its
  // delegate data match those from the list of events.
  expect(await called('events.handlerSignature')).toEqual([
    [
      {
        source: 'delegate',
        targetName: 'CustTable',
        delegate: 'priced',
        isStatic: true,
        delegateParams: [],
        targetKind: 'table',
      },
    ],
  ])
})
