/*
 * Drives the search view in a browser page with a fake host and a fake clock, and compares the
 * rendered rows, the calls to the host and the places opened. The tests share one page and one
 * view, so the field, the list and the recorded calls are reset before each of them. A reply has
 * to be set before the clock passes the typing delay or Enter is pressed, because the view asks
 * the host at that moment.
 */
import { beforeEach, expect, test } from 'vitest'
import type { MetadataSearchReply } from '../../host/aot/channels'
import { advanceClock, installFakeClock } from '../testing/fake-clock'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { searchHit } from '../testing/search-hit'
import type * as searchView from './search-view'

declare const { createSearchView }: typeof searchView
declare global {
  var opened: unknown[][]
  /** The resolve functions of pending search replies. */
  var waiting: ((answer: MetadataSearchReply) => void)[]
}

const page = await openPageWith('search/search-view')
await installFakeClock(page)
await page.evaluate(() => {
  const { element } = createSearchView({ openAtLine: async (...place) => void opened.push(place) })
  // The fixed height makes a list of 30 rows scroll, and so a Tab stop, which the test with Tab
  // relies on.
  element.style.height = '400px'
  document.querySelector('#dock-left')!.replaceChildren(element)
})

beforeEach(async () => {
  // The triple click selects the whole text, and deleting it fires "input", so the view also drops
  // its pending search and empties its list.
  await page.click('#search-view-input', { count: 3 })
  await page.keyboard.press('Backspace')
  await page.evaluate(() => {
    window.opened = []
    calls.length = 0
  })
})

/**
 * A test names just the fields that matter to it; the rest is a complete reply without hits.
 */
const answer = (reply: Partial<MetadataSearchReply>) =>
  fakeHost(page).answer('aot.searchQuery', { partial: false, hits: [], ...reply })
/**
 * Gives one line per row: "> " marks the active one, and " | " separates its child nodes. An icon
 * has no text, so a hit starts with an empty part, as in " | Gear | enum · Fleet".
 */
const rows = () =>
  page.$$eval('#search-view-results > *', (rows) =>
    rows.map(
      (row) =>
        (row.matches('.active') ? '> ' : '') +
        [...row.childNodes].map((part) => part.textContent).join(' | '),
    ),
  )
const MORE = 'Only the first 30 matches are shown. Type more of the name, or add type: or model:.'
/**
 * Must not be shorter than the view's own delay, or the search hasn't been sent yet when the rows
 * are read.
 */
const DEBOUNCE_MS = 200
const search = async (text: string) => {
  await page.keyboard.type(text)
  await advanceClock(page, DEBOUNCE_MS)
}

test('hits are grouped by match kind and can be selected and opened with the keyboard', async () => {
  await answer({ hits: [searchHit('Run', { via: 'code', line: 7 }), searchHit('Fuel'), searchHit('Gear')] })
  await search(' fuel ')
  // The query arrives trimmed, and the limit is one more than the 30 rows that the view shows.
  expect(await page.evaluate(() => calls)).toEqual([['aot.searchQuery', 'fuel', 31]])
  expect(await rows()).toEqual([
    'Elements (2)',
    '>  | Fuel | enum · Fleet',
    ' | Gear | enum · Fleet',
    'Code (1)',
    ' | Run | enum · Fleet',
  ])
  // The selection wraps around: up from the first hit reaches Run in the last section, and down
  // from there returns to Fuel. The heading rows are passed over.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // An undefined line becomes null on its way out of the page.
  expect(await page.evaluate(() => opened)).toEqual([
    ['Run.xml', 7, false],
    ['Fuel.xml', null, false],
  ])

  // Without the blur, the field would still have the focus from typing, and the click wouldn't
  // prove that it puts the focus there.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await page.click('.search-view-hit')
  expect(await page.evaluate(() => [opened.at(-1), document.activeElement?.id])).toEqual([
    ['Fuel.xml', null, false],
    'search-view-input',
  ])
})

test.each([
  ['an engine error', { error: 'bad phrase' }, ['search unavailable: bad phrase']],
  [
    'an index that is still being built',
    { partial: true },
    ['index still building — results may be partial', 'No results', '> Search the code: code:"x"'],
  ],
  ['more hits than fit', { hits: Array(31).fill(searchHit('Fuel')) }, ['Elements (30+)', MORE]],
])('%s is reported', async (_what, reply, expected) => {
  await answer(reply)
  await search('x')
  // Rows of hits contain "|", so what remains are headings, messages and suggestions.
  expect((await rows()).filter((row) => !row.includes('|'))).toEqual(expected)
})

test('the keys also work in a long list that was reached with Tab', async () => {
  await answer({ hits: [searchHit('Fuel'), searchHit('Gear'), ...Array(28).fill(searchHit('Run'))] })
  await search('x')
  // The first Tab reaches the button for the filter syntax, the second the scrolling list.
  // ArrowDown then moves from Fuel to Gear.
  for (const key of ['Tab', 'Tab', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  expect(await page.evaluate(() => opened)).toEqual([['Gear.xml', null, false]])
})

test('Enter searches immediately; clearing the field discards the pending reply', async () => {
  await page.evaluate(() => {
    window.waiting = []
    // The executor runs at once, so `waiting[0]` exists before the search is sent, and the test
    // decides when the reply arrives.
    answers['aot.searchQuery'] = new Promise((resolve) => waiting.push(resolve))
  })
  await page.keyboard.type('fuel')
  await page.keyboard.press('Enter')
  // The clock hasn't been moved, so this call comes from Enter and not from the typing delay.
  expect(await page.evaluate(() => calls.length)).toBe(1)
  for (const _ of 'fuel') await page.keyboard.press('Backspace')
  // The reply arrives after the field was emptied, so it must not fill the list.
  await page.evaluate((reply) => waiting[0]!(reply), { hits: [searchHit('Fuel')], partial: false })
  expect(await rows()).toEqual([])
  expect(await page.evaluate(() => opened)).toEqual([])
})

test('the results follow the index, also after changes by other programs', async () => {
  // Changes the reply before the notice, then waits, since the view delays its new search after
  // either kind of notice.
  const rowsAfter = async (notice: object, reply: Partial<MetadataSearchReply>) => {
    await answer(reply)
    await page.evaluate((notice) => Reflect.apply(push, window, ['aot.onIndexed', notice]), notice)
    await advanceClock(page, DEBOUNCE_MS)
    return rows()
  }
  await answer({ hits: [searchHit('Fuel')] })
  await search('fuel')
  expect(await rowsAfter({ background: true }, { hits: [searchHit('Fuel'), searchHit('Fuels')] })).toContain(
    'Elements (2)',
  )
  // The three rows are the message about the unfinished index, "No results" and the suggestion.
  expect(await rowsAfter({ partial: true }, { partial: true })).toHaveLength(3)
  expect(await rowsAfter({ background: true }, {})).toEqual(['No results', '> Search the code: code:"fuel"'])
})

test('text that names nothing is searched in the code, quotes included', async () => {
  await answer({})
  await search('info("@SYS1")')
  await answer({ hits: [searchHit('Run', { via: 'code' })] })
  // The suggestion is the active row, so Enter accepts it, which puts its query into the field and
  // searches without the typing delay.
  await page.keyboard.press('Enter')
  await expect.poll(rows).toContain('Code (1)')
  expect(await page.evaluate(() => calls.at(-1))).toEqual(['aot.searchQuery', 'code:"info("@SYS1")"', 31])
})

test('a found table has its menu and its events', async () => {
  const element = { name: 'CustTable', type: 'AxTable', model: 'Fleet' }
  await answer({ hits: [searchHit('CustTable', { element })] })
  const host = fakeHost(page)
  await host.answer('activeModel.get', { activeModel: null, source: null })
  await host.answer('projects.state', { ok: true, workspaceRoot: null, projects: [], active: null })
  await host.answer('webLinks.base', { ok: true, baseUrl: 'https://vm', source: 'profile' })
  await host.answer('events.list', {
    ok: true,
    ready: true,
    partial: false,
    kind: 'table',
    frameworkEvents: [],
    delegates: [],
  })
  await search('cust')
  // ArrowRight opens the events because the caret is at the end of the typed text; elsewhere it
  // would move the caret.
  await page.keyboard.press('ArrowRight')
  await page.waitForSelector('#search-view-results .tree ::-p-text(no events or delegates)')
  await page.click('.search-view-hit', { button: 'right' })
  await page.waitForSelector('#aot-context-menu ::-p-text(Open Designer for CustTable)')
})
