/*
 * Runs the status bar and the badge in a real page against a scripted bridge. `answers` holds the
 * reply for each bridge member, `calls` records the requests, and `push` delivers an event as the
 * host would. The tests share one page and one status bar, so what a test changes stays in place
 * for the next ones, and their order matters. Most checks poll, because replies and layout changes
 * arrive asynchronously.
 */
import { expect, test } from 'vitest'
import type { StatusSnapshot } from '../../host/status/channels'
import type * as codeEditor from '../editor/code-editor'
import { openPageWith } from '../testing/open-page-with'
import { statusSnapshot as snapshot } from '../testing/status-snapshot'
import type * as badgeModule from './source-control-badge'
import type * as statusBarModule from './status-bar'

declare const { createStatusBar }: typeof statusBarModule
declare const { startSourceControlBadge }: typeof badgeModule
declare global {
  var statusBar: statusBarModule.StatusBar
  var monaco: typeof codeEditor
}

const page = await openPageWith('status-bar/status-bar', 'status-bar/source-control-badge')

// The import is a string so that Vitest does not rewrite it and the page resolves the path itself.
// The evaluation waits for the promise, so `monaco` is set before the bar is created.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate((snapshot) => {
  // These replies must be in place before the bar is created, because creating it already starts
  // the first reads.
  Object.assign(answers, {
    'status.get': snapshot,
    'git.repository': { root: '/fleet', origin: 'workspace' },
    'git.branch': { isRepo: true, current: 'main', branches: ['main'], inUse: ['main'] },
    'gitRemote.state': { available: true, isRepo: true, upstream: 'origin/main', ahead: 1, behind: 0 },
  })
  window.statusBar = createStatusBar(monaco)
}, snapshot)

/**
 * Leaves out segments with the `hidden` attribute, such as the cursor position before an editor is
 * tracked.
 */
const shown = () =>
  page.$$eval('.status-segment:not([hidden])', (all) => all.map(({ textContent }) => textContent))
/**
 * Lays the change over the original snapshot each time, so a field changed by one push is back to
 * its first value in the next.
 */
const pushStatus = (change: Partial<StatusSnapshot['aot']> = {}) =>
  page.evaluate((snapshot) => push('status.onUpdate', snapshot), {
    ...snapshot,
    aot: { ...snapshot.aot, ...change },
  })
/**
 * Counts the requests for one bridge member since `calls` was last emptied.
 */
const callsOf = (member: string) =>
  page.evaluate((member) => calls.filter(([name]) => name === member).length, member)

test('the status bar is the bottom row and shows the state of each service', async () => {
  await expect
    .poll(shown)
    .toEqual([
      '⎇ main ↑1 ↓0',
      '× 0 ⚠ 0',
      'AOT: 4,120 el / 31,877 m (cache)',
      'LSP: down',
      'xppc: not found',
      'AOS: not configured',
      'Spaces: 4',
      'UTF-8',
    ])
  expect(await page.$eval('#statusbar', (bar) => bar.getBoundingClientRect().bottom)).toBe(800)
  expect(await page.$eval('#status-aot', (segment) => (segment as HTMLElement).title)).toBe(
    'C:/AOT\ndb: index.db\nlast indexed: 2025-01-02T03:04:05.000Z',
  )

  // Changing the answer alone shows nothing. The status push that follows makes the branch segment
  // read git again and hide, which moves the problem counts to index 0. With no errors and two
  // warnings they read `× 0 ⚠ 2`.
  await page.evaluate(() => {
    statusBar.setProblemCounts(0, 2)
    answers['git.branch'] = { isRepo: false, current: null, branches: [], inUse: [] }
  })
  await pushStatus()
  await expect.poll(async () => (await shown())[0]).toBe('× 0 ⚠ 2')
})

test('git reads are throttled during indexing, but a remote event always triggers one', async () => {
  // Empties the array in place, so the requests made by the previous test are not counted.
  await page.evaluate(() => void (calls.length = 0))
  // Five pushes during indexing cause no git read at all. The two idle pushes below cause one
  // branch read each, while the remote state is still not read again until the remote event
  // arrives.
  for (let count = 0; count < 5; count++) await pushStatus({ indexing: true })
  expect([await callsOf('git.branch'), await callsOf('gitRemote.state')]).toEqual([0, 0])
  for (let count = 0; count < 2; count++) await pushStatus()
  expect([await callsOf('git.branch'), await callsOf('gitRemote.state')]).toEqual([2, 0])
  await page.evaluate(() => push('gitRemote.onEvent', { type: 'fetched', root: '', ok: true }))
  expect(await callsOf('gitRemote.state')).toBe(1)
})

test('the badge counts a file that was changed on disk', async () => {
  await page.evaluate(() => {
    const lists = { files: [], staged: [], unstaged: [], conflicts: [] }
    const status = { isRepo: true, root: '/', branch: 'main', merging: false, ...lists }
    answers['git.status'] = status
    // The callback swaps the answer only after the first count has been delivered, so the first
    // read is certain to find 0 files and the next one finds 1.
    startSourceControlBadge((count) => {
      document.title = String(count)
      answers['git.status'] = { ...status, files: [{ path: 'a', status: 'modified' }] }
    })
  })
  await expect.poll(() => page.title()).toBe('0')
  // This event goes through the badge's 2000 ms debounce, so the new title appears only after that
  // delay.
  await page.evaluate(() => push('fsops.onChanged', { parent: '' }))
  await expect.poll(() => page.title()).toBe('1')
})

test('clicking a channel shows its log, and clicking it again closes the log', async () => {
  const details = () =>
    page.$eval('#status-details', (details) =>
      (details as HTMLElement).hidden ? null : [...details.children].map(({ textContent }) => textContent),
    )
  // The log line contains a tag to show that it is inserted as text. Parsed as markup, `<b>` would
  // be missing from the text content.
  await page.evaluate(() => void (answers['status.logTail'] = ['1 <b>', '2']))
  await page.click('#status-aot')
  await expect.poll(details).toEqual(['AOT index', '1 <b>\n2'])
  await page.evaluate(() => void (answers['status.logTail'] = []))
  // Clicking another channel while the details are open switches their content instead of closing
  // them.
  await page.click('#status-lsp')
  await expect.poll(details).toEqual(['Language server', '(no log lines yet)'])
  await page.click('#status-lsp')
  expect(await details()).toBeNull()
  // Escape and a click elsewhere in the page must each close the details as well.
  for (const leave of [() => page.keyboard.press('Escape'), () => page.mouse.click(5, 5)]) {
    await page.click('#status-aot')
    await expect.poll(details).not.toBeNull()
    await leave()
    expect(await details()).toBeNull()
  }
})

test('the cursor position and the language come only from the editor that was tracked last', async () => {
  const texts = await page.evaluate(() => {
    monaco.languages.register({ id: 'ships', aliases: ['Ships'] })
    const text = () =>
      ['status-position', 'status-language'].map((id) => document.getElementById(id)!.textContent).join(' | ')
    const create = () => monaco.editor.create(document.createElement('div'), { value: 'one\ntwo\nthree' })
    const [first, second] = [create(), create()]
    statusBar.trackCursorPosition(first)
    first.setPosition({ lineNumber: 2, column: 3 })
    const texts = [text()]
    statusBar.trackCursorPosition(second)
    // The first editor is no longer tracked, so moving its cursor must leave the text at the
    // second editor's `Ln 1, Col 1`.
    first.setPosition({ lineNumber: 3, column: 1 })
    texts.push(text())
    second.setSelection(new monaco.Selection(1, 2, 3, 2))
    texts.push(text())
    monaco.editor.setModelLanguage(second.getModel()!, 'ships')
    texts.push(text())
    // Without a model the editor has no position, so the dashes appear and the language becomes
    // empty.
    second.setModel(null)
    return [...texts, text()]
  })
  expect(texts).toEqual([
    'Ln 2, Col 3 | Plain Text',
    'Ln 1, Col 1 | Plain Text',
    'Ln 3, Col 2 (8 selected) | Plain Text',
    'Ln 3, Col 2 (8 selected) | Ships',
    'Ln -, Col - | ',
  ])
})

test('a narrow bar omits the least important segments and truncates at most one', async () => {
  const visible = () =>
    page.$$eval('.status-segment', (all) =>
      all.filter((segment) => segment.clientWidth > 0).map(({ id }) => id.replace('status-', '')),
    )
  const truncated = () =>
    page.$$eval('#statusbar, .status-segment', (all) =>
      all.filter((element) => element.scrollWidth > element.clientWidth).map(({ id }) => id),
    )
  // Fills a slot the way a feature would, and gives the narrow bar one more segment to fit.
  await page.evaluate(() => {
    const environment = Object.assign(document.createElement('button'), {
      id: 'status-environment',
      className: 'status-segment',
      textContent: 'Contoso sandbox',
    })
    statusBar.addSegment('environment', environment)
  })
  // The ids visible at the initial width are the reference for both the narrow and the wide check.
  const all = await visible()
  expect(all).toEqual(expect.arrayContaining(['aot', 'lsp', 'compile', 'aos', 'indent', 'encoding']))

  // At this width four segments must go: the two fixed labels and the two dim channels. `lsp`
  // stays because it is down, and `aot` stays because there is still room for it.
  await page.setViewport({ width: 560, height: 600 })
  // A service that is down matters more than one that isn't configured.
  const remaining = all.filter((id) => !['compile', 'aos', 'indent', 'encoding'].includes(id))
  await expect.poll(visible).toEqual(remaining)
  expect(await truncated()).toEqual([])

  // Twenty repetitions are too long for the bar even after the others are omitted. The service
  // with the problem is then cut off, not removed.
  await page.evaluate(
    () => void (document.getElementById('status-lsp')!.textContent = 'LSP: down '.repeat(20)),
  )
  await expect.poll(truncated).toEqual(['status-lsp'])

  // Omitted segments must come back once there is room again.
  await page.setViewport({ width: 2500, height: 600 })
  await expect.poll(visible).toEqual(all)
})
