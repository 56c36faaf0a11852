/*
 * Runs the problems list in a real browser page and checks its rows, its summary and what it asks
 * its host to do. Findings go in as they do in the program: `publish` pushes language server
 * diagnostics through the bridge and `build` dispatches the build's page event. A stub host writes
 * calls and counts to globals of the page, which the tests read back along with the DOM. All tests
 * share one page and one view, so `beforeEach` has to empty the list before the next test fills
 * it.
 */
import { beforeEach, expect, test } from 'vitest'
import type { BuildDiagnostic, BuildTask } from '../../host/build/channels'
import type { XppDiagnostic } from '../../host/language/channels'
import { openPageWith } from '../testing/open-page-with'
import type * as problemsView from './problems-view'

/**
 * A type only: the function exists as a global in the page, where the callbacks of `page.evaluate`
 * run. Those callbacks can't see this module's variables, so values reach them as arguments.
 */
declare const { createProblemsView }: typeof problemsView
declare global {
  var view: problemsView.ProblemsView
  var opened: unknown[][]
  var counts: unknown
  var addedLines: number | undefined
}

const page = await openPageWith('problems/problems-view')
await page.evaluate(() => {
  window.view = createProblemsView({
    isOpen: (uri) => !uri.includes('elsewhere'),
    // Records four values for a document and five for a build location, with 'build' in front, so
    // that a test can tell which callback was used.
    openLocation: async (...place) => void opened.push(place),
    openBuildLocation: async (...place) => void opened.push(['build', ...place]),
    onCounts: ({ errors, warnings, others }) => {
      window.counts = [errors, warnings, others]
    },
    movedLines: {
      // Moves a finding by `addedLines`, which counts as 0 while unset. A finding without a line
      // stays without one.
      atPresentLine: (finding) => ({
        ...finding,
        line: finding.line && finding.line + (window.addedLines ?? 0),
      }),
      follow:
        (_uri, { line }) =>
        () =>
          line,
    },
    markBuildProblems() {},
  })
  // A fixed height makes long lists overflow, which the tests of scrolling and of the sticky row
  // need.
  view.element.style.height = '200px'
  document.body.replaceChildren(view.element)
})

const publish = (
  file: string,
  ...found: [line: number, severity: XppDiagnostic['severity'], message: string][]
) =>
  page.evaluate(
    (uri, found) =>
      push('lsp.onDiagnostics', {
        uri,
        diagnostics: found.map(([line, severity, message]) => ({
          range: { start: { line, character: 4 }, end: { line, character: 5 } },
          severity: severity ?? undefined,
          message,
        })),
      }),
    `file:///c%3A/aot/${file}`,
    found,
  )
/**
 * Each call replaces the whole former build, its tasks included.
 */
const build = (diagnostics: Partial<BuildDiagnostic>[], tasks: BuildTask[] = []) =>
  page.evaluate((detail) => window.dispatchEvent(new CustomEvent('xpp:build-diagnostics', { detail })), {
    diagnostics,
    tasks,
  })
/** Returns the text of each row, with its parts separated by spaces. */
const rows = () =>
  page.$$eval('.problems-list:not([hidden]) :is(.row, .problems-section)', (rows) =>
    rows.map((row) =>
      [...row.childNodes]
        .map(({ textContent }) => textContent)
        .join(' ')
        .trim(),
    ),
  )
const summary = () => page.$eval('.problems-summary', ({ textContent }) => textContent)

// Clears the three documents that the tests fill, and the build. The view still remembers the
// problem opened last, so a test of `openNext` can start from a place that is no longer listed.
beforeEach(async () => {
  for (const file of ['b/One.xpp', 'a/Two.xpp', 'a/One.xpp']) await publish(file)
  await build([])
  await page.evaluate(() => {
    window.opened = []
  })
})

// The finding without a severity counts as an error and comes first, while the hint comes last
// although its line is the smallest. Of the two files with the same name, the folder decides.
test('documents are sorted by name and problems by severity; an empty list removes the document', async () => {
  await publish('b/One.xpp', [9, 2, 'late'], [2, 4, 'hint'], [7, undefined, 'broken'])
  await publish('a/Two.xpp', [0, 1, 'wrong'])
  await publish('a/One.xpp', [0, 1, 'wrong'])
  expect(await rows()).toEqual([
    'One.xpp c:/aot/a 1',
    '× wrong [Ln 1, Col 5]',
    'One.xpp c:/aot/b 3',
    '× broken [Ln 8, Col 5]',
    '⚠ late [Ln 10, Col 5]',
    '· hint [Ln 3, Col 5]',
    'Two.xpp c:/aot/a 1',
    '× wrong [Ln 1, Col 5]',
  ])
  await publish('a/One.xpp')
  await publish('b/One.xpp', [9, 2, 'late'])
  expect(await rows()).toEqual([
    'One.xpp c:/aot/b 1',
    '⚠ late [Ln 10, Col 5]',
    'Two.xpp c:/aot/a 1',
    '× wrong [Ln 1, Col 5]',
  ])
  expect([await summary(), await page.evaluate(() => counts)]).toEqual(['1 error, 1 warning', [1, 1, 0]])
})

test('only what is open in this window is listed', async () => {
  await publish('elsewhere/One.xpp', [0, 1, 'wrong'])
  await publish('a/One.xpp', [0, 1, 'wrong'])
  // One file row and one problem row: the document elsewhere adds nothing.
  expect(await rows()).toHaveLength(2)
  await page.evaluate(() => view.closeDocument('file:///c%3A/aot/a/One.xpp'))
  expect([await summary(), await rows()]).toEqual(['No problems detected', []])
})

test('build problems, tasks and problems of referenced modules are listed separately', async () => {
  const elsewhere: Partial<BuildDiagnostic> = {
    severity: 'error',
    message: 'not ours',
    file: 'x.xml',
    scope: 'environment',
  }
  // Findings of referenced modules alone leave all counts at 0, so the list is hidden and `rows`
  // skips it.
  await build([elsewhere])
  expect([await summary(), await rows()]).toEqual(['No problems detected', []])

  await build(
    [elsewhere, { severity: 'info', message: 'odd' }, { severity: 'error', message: 'bad', file: 'Z.xml' }],
    [{ message: 'prices', source: 'xppc', file: 'Z.xml', line: 7 }],
  )
  expect(await rows()).toEqual([
    'BUILD',
    '(no location)  1',
    'ⓘ odd',
    'Z.xml  1',
    '× bad [Ln 1, Col 1]',
    'Environment (referenced modules) — 1, not counted',
    '× not ours [Ln 1, Col 1]',
    'TASKS',
    '☐ prices (todo: xppc) [Ln 7, Col 1]',
  ])
  // The summary includes the task, but the counts given to the host don't.
  expect([await summary(), await page.evaluate(() => counts)]).toEqual([
    '1 error, 1 other, 1 task',
    [1, 0, 1],
  ])
  // Clicks every row, yet only two open something: 'odd' has no file, and rows of referenced
  // modules get no callback. The missing line and column come back from the page as null.
  await page.$$eval('.problem', (rows) => rows.forEach((row) => void (row as HTMLElement).click()))
  expect(await page.evaluate(() => opened)).toEqual([
    ['build', 'Z.xml', null, null, false],
    ['build', 'Z.xml', 7, null, false],
  ])
})

test('F8 follows the list, in which a finding is listed once and moves with its text', async () => {
  const next = async (step: 1 | -1 = 1) => {
    await page.evaluate((step) => view.openNext(step), step)
    // Counted from the end, the slice yields file, line and column with or without the leading
    // 'build'. A missing column leaves an empty part, as in "…,2,".
    return page.evaluate(() => opened.at(-1)!.slice(-4, -1).join())
  }
  const [one, two] = ['file:///c%3A/aot/a/One.xpp', 'file:///c%3A/aot/a/Two.xpp']
  await build([
    { severity: 'warning', message: 'late', file: one, line: 2 },
    { severity: 'error', message: 'live, too', file: one, line: 8, column: 5 },
    { severity: 'error', message: 'live as well', file: one, line: 9, column: 5 },
    { severity: 'error', message: 'bad', file: two, line: 3 },
    { severity: 'error', message: 'no file' },
  ])
  expect(await next()).toBe(`${one},8,5`)
  await publish('a/One.xpp', [7, 1, 'wrong'], [8, 1, 'wrong'])
  expect(await summary()).toBe('4 errors, 1 warning')
  expect([await next(), await next(), await next(), await next(), await next(-1)]).toEqual([
    `${one},9,5`,
    `${one},2,`,
    `${two},3,`,
    `${one},8,5`,
    `${two},3,`,
  ])
  await page.evaluate((uri) => {
    window.addedLines = 3
    view.updateBuildProblems(uri)
    delete window.addedLines
  }, two)
  expect(await rows()).toContain('× bad [Ln 6, Col 1]')
})

test('the row under the pointer stays there while others are added or removed above it', async () => {
  await publish('a/Two.xpp', [0, 1, 'wrong'], [5, 1, 'target'])
  const target = (await page.$('.problem ::-p-text(target)'))!
  await target.hover()
  const top = () =>
    page.$$eval('.problem', (rows) =>
      Math.round(rows.find((row) => row.textContent.includes('target'))!.getBoundingClientRect().top),
    )
  const before = await top()
  // Adds a file row and two problem rows above the target, since One sorts before Two.
  await publish('a/One.xpp', [0, 2, 'odd'], [1, 2, 'odd'])
  expect(await top()).toBe(before)
  // The second change comes before the browser has noticed that the row under the pointer was replaced.
  await Promise.all([publish('a/Two.xpp', [5, 1, 'target']), publish('a/One.xpp')])
  expect(await top()).toBe(before)
  // Once the pointer is below the view, the target may move up: 'wrong' is no longer above it.
  await page.mouse.move(0, 500)
  expect(await top()).toBeLessThan(before)
})

test('arrow keys keep the focused row below the sticky file row, and Enter opens it', async () => {
  await publish(
    'a/One.xpp',
    ...Array.from({ length: 50 }, (_, line): [number, 1, string] => [line, 1, 'bad']),
  )
  await page.keyboard.press('Tab')
  await page.keyboard.press('End')
  // End reaches Ln 50, and 20 steps up lead to Ln 30, the line expected below.
  for (let row = 0; row < 20; row++) await page.keyboard.press('ArrowUp')
  const isBelowFileRow = await page.evaluate(() => {
    const { bottom } = document.querySelector('.file-row')!.getBoundingClientRect()
    const list = document.querySelector('.problems-list')!.getBoundingClientRect()
    return bottom === list.top + 22 && document.activeElement!.getBoundingClientRect().top >= bottom
  })
  expect(isBelowFileRow).toBe(true)
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => opened)).toEqual([['file:///c%3A/aot/a/One.xpp', 30, 5, true]])
})

test('a long list creates its rows when they are scrolled into view or reached by keyboard', async () => {
  // Focus left in the list by the test before would make it create all rows at once.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await build(
    Array.from({ length: 2000 }, (_, index) => ({
      severity: 'error',
      message: 'bad',
      file: 'Z.xml',
      line: index + 1,
    })),
  )
  expect((await rows()).length).toBeLessThan(500)

  await page.$eval('.problems-list', (list) => list.scrollTo(0, 1000 * 22))
  await expect.poll(rows).toContain('× bad [Ln 1000, Col 1]')

  await page.focus('.problems-list')
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => opened)).toEqual([['build', 'Z.xml', 2000, null, true]])
})

test('the second click hits the same row, although other files have equal rows', async () => {
  const files = ['One', 'Two', 'Three'].map((name) => `file:///c%3A/aot/a/${name}.xpp`)
  await build(files.map((file) => ({ severity: 'error', message: 'bad', file, line: 8 })))
  // The files sort as One, Three, Two, so the second row belongs to Three.
  const row = (await page.$$('.problem'))[1]!
  const { x, y } = await row.clickablePoint()
  // Clicks a fixed point, not an element, because the row there is replaced between the clicks.
  const click = async () => {
    // The browser lays out new rows a frame or two later.
    const isRow = () =>
      page.evaluate((x, y) => document.elementFromPoint(x, y)?.closest('.problem') != null, x, y)
    await expect.poll(isRow, { interval: 5 }).toBe(true)
    await page.mouse.click(x, y)
  }
  await click()
  // The first click has opened the file, where the language server finds more.
  await publish('a/Three.xpp', [7, 1, 'bad'], [1, 2, 'odd'])
  await publish('a/Two.xpp', [1, 2, 'odd'])
  await click()
  const three = 'file:///c%3A/aot/a/Three.xpp'
  expect(await page.evaluate(() => opened)).toEqual([
    ['build', three, 8, null, false],
    [three, 8, 5, false],
  ])
})
