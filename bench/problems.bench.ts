/*
 * Times the problems view in a browser page that gets its diagnostics through simulated pushes.
 * The script installs the view and its helpers once, and the three measurements then run on that
 * same page. Their order matters: the first leaves a full list behind, which the update and the
 * scrolling work on.
 */
import { openTestPage, startTestPages } from '../src/testing/test-pages'
import type { Measure } from './figure'
import { median } from './figure'

const FILES = 100
const PROBLEMS_PER_FILE = 50

// Runs in the page. From the first push to the painted frame.
const script = `
  const host = { isOpen: () => true, openLocation() {}, openBuildLocation() {}, onCounts() {} }
  const view = createProblemsView(host).element
  view.style.height = '300px'
  document.body.replaceChildren(view)

  const publish = (file, count) => push('lsp.onDiagnostics', {
    uri: 'file:///aot/Fleet/Fleet/AxClass/FleetService' + file + '.xml',
    diagnostics: Array.from({ length: count }, (_, line) => ({
      range: { start: { line, character: 8 } }, severity: 1 + line % 3, source: 'xpp-bp', code: 'BP' + line,
      message: 'The variable "due" is assigned but its value is never used',
    })),
  })
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const timed = async (work) => {
    await painted()
    const start = performance.now()
    work()
    await painted()
    return performance.now() - start
  }
  const all = (count) => { for (let file = 0; file < ${FILES}; file++) publish(file, count) }
`

/** The PROBLEMS panel in a real page: everything at once, one document after a keystroke, and scrolling. */
export const measure: Measure = async () => {
  const { browser, address, close } = await startTestPages()
  const page = await openTestPage(browser, address, ['problems/problems-view'])
  await page.addScriptTag({ content: script })
  // Takes the median of seven turns. The code in `between` runs before each turn and outside the
  // measured time. `timed` does not wait for a promise from the work, so the work has to be
  // synchronous.
  const run = async (work: string, between = '') => {
    const times: number[] = []
    for (let turn = 0; turn < 7; turn++) {
      await page.evaluate(between)
      times.push(Number(await page.evaluate(`timed(() => { ${work} })`)))
    }
    return median(times)
  }

  // Publishing empty lists for all files before each turn makes every turn start without problems.
  // The last turn ends with 100 × 50 = 5,000 of them listed.
  const listed = await run(`all(${PROBLEMS_PER_FILE})`, 'all(0)')
  // Replaces the diagnostics of one file in the middle while those of the other 99 stay listed.
  const typed = await run(`publish(50, ${PROBLEMS_PER_FILE})`)
  // Adds to the current position, so each turn scrolls on from where the previous one stopped.
  const scrolled = await run(`document.querySelector('.problems-list').scrollTop += 20000`)
  await close()
  return [
    { name: 'list 5,000 problems in a hundred files', value: listed, unit: 'ms', aim: 100 },
    { name: 'update one of the hundred files', value: typed, unit: 'ms', aim: 33 },
    { name: 'scroll by 20,000 pixels', value: scrolled, unit: 'ms', aim: 33 },
  ]
}
