/*
 * Measures the test explorer with 5000 tests, and the parser of result files on its own. For the
 * window, a model of small classes and a test runner are put into a temporary folder, then a page
 * script times the discovery, starts a run and watches the frames until every outcome is shown.
 * For the parser, a result of 10 MB is built in memory and read with and without its end tags. The
 * window is measured first and the parser after it, so they don't compete for the processor.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { XMLParser } from 'fast-xml-parser'
import { parseTestResultsXml } from '../host/xpp-tests/parse-results'
import { type Figure, type Measure, median, medianTime } from './figure'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const TEST_CLASSES = 250
const TESTS_PER_CLASS = 20
/**
 * The page script waits until the status line shows exactly this number, 250 * 20 = 5000, so the
 * generated model must not contain any other tests.
 */
const TESTS = TEST_CLASSES * TESTS_PER_CLASS
/**
 * Two frames at 60 Hz take 33.3 ms, rounded up here.
 */
const TWO_FRAMES_MS = 34

/** Runs in the workbench. */
const script = `(async () => {
  ${pageTimers('#dock-left')}
  const discover = () => tarnForge.tests.discover({})
  for (let found; !found?.ok || found.partial; found = await discover()) await pause(500)
  const discoveries = []
  for (let run = 0; run < 7; run++) {
    const start = performance.now()
    await discover()
    discoveries.push(performance.now() - start)
  }

  document.querySelector('[data-activity="testing"]').click()
  await until(() => document.querySelector('#test-explorer .status-line')?.textContent.includes('${TESTS} test(s)'))
  await pause(1000)
  let runnerEnd
  tarnForge.tests.onOutput(({ text }) => { if (text.includes(' Run, ')) runnerEnd = performance.now() })
  document.querySelector('[title="Run every discovered test class"]').click()
  let longestFrame = 0
  // Searching the whole tree is slow, so the last row is checked first.
  const lastRow = [...document.querySelectorAll('#test-explorer .row')].at(-1)
  const allPassed = () => lastRow.querySelector('.test-pass') && !document.querySelector('.test-running')
  for (let last = performance.now(); !runnerEnd || !allPassed(); last = performance.now()) {
    await painted()
    longestFrame = Math.max(longestFrame, performance.now() - last)
  }
  return { discoveries, longestFrame, lastGlyph: performance.now() - runnerEnd }
})()`

export const measure: Measure = async ({ files }) => [
  ...(await measureWindow(files)),
  ...(await measureParser()),
]

function measureWindow(files: number): Promise<Figure[]> {
  return inTempFolder(async (aotRoot) => {
    writeModel(aotRoot, files)
    const runner = join(aotRoot, 'bin', 'SysTestConsole.17.0.exe')
    // Blocks until the runner is installed, so it is in place before the window opens, and a
    // failed installation ends the benchmark here. The script's path is relative to the working
    // directory.
    execFileSync(process.execPath, ['stand-ins/lib/install.mjs', 'sys-test-console', runner, '{"delayMs":0}'])
    type Times = { discoveries: number[]; longestFrame: number; lastGlyph: number }
    // The page takes all these times with its own clock, so the start of the window and the
    // transfer of the result are in none of them.
    const { result } = await runInWindow<Times>('workbench', script, { aotRoot })
    return [
      {
        name: `discovering ${TESTS} tests in ${files} files`,
        value: median(result.discoveries),
        unit: 'ms',
        aim: 100,
      },
      {
        name: `longest frame during ${TESTS} outcomes`,
        value: result.longestFrame,
        unit: 'ms',
        aim: TWO_FRAMES_MS,
      },
      { name: "the runner's last line to the last glyph", value: result.lastGlyph, unit: 'ms', aim: 500 },
    ]
  })
}

/** The shared metadata folder is read-only and can't hold a runner, so this writes one of small classes. */
function writeModel(root: string, files: number) {
  const classFolder = join(root, 'Bench', 'Bench', 'AxClass')
  mkdirSync(classFolder, { recursive: true })
  // Not recursive: it relies on the call above having created the Bench folder.
  mkdirSync(join(root, 'Bench', 'Descriptor'))
  writeFileSync(
    join(root, 'Bench', 'Descriptor', 'Bench.xml'),
    '<AxModelInfo><ModelModule>Bench</ModelModule><Name>Bench</Name></AxModelInfo>',
  )
  // The test classes are written even if fewer files are asked for: 10 files still give 250
  // classes, while 1000 give 250 test classes and 750 others.
  for (let index = 0; index < Math.max(files, TEST_CLASSES); index++) {
    // The method of the other classes is called test0 too, so the base class is what tells them
    // from test classes.
    const [base, methodCount] = index < TEST_CLASSES ? ['SysTestCase', TESTS_PER_CLASS] : ['RunBase', 1]
    const methods = Array.from(
      { length: methodCount },
      (_, at) => `<Method><Name>test${at}</Name><Source><![CDATA[void test${at}() {}]]></Source></Method>\n`,
    )
    writeFileSync(
      join(classFolder, `Class${index}.xml`),
      `<AxClass><Name>Class${index}</Name><SourceCode><Declaration><![CDATA[class Class${index} extends ${base} {}]]></Declaration><Methods>${methods.join('')}</Methods></SourceCode></AxClass>`,
    )
  }
}

async function measureParser(): Promise<Figure[]> {
  const testCase = `<test-case name="FleetTest.testRate" success="false" time="470" skipped="false"><failure><message>${'Expected: &lt;5&gt; at FleetTest.testRate() '.repeat(8)}</message></failure></test-case>`
  // A test case has 482 characters, and repeat drops the fraction of 10,000,000 / 482, which
  // leaves 20,746 cases. The message holds entities, so decoding them is part of the measured
  // work.
  const xml = `<test-results>${testCase.repeat(10_000_000 / testCase.length)}</test-results>`
  const parser = new XMLParser({ ignoreAttributes: false })
  // Measured once, on the complete text, and used for both figures. The variant without end tags
  // is therefore also compared with the time for the complete file.
  const baseline = { name: 'fast-xml-parser', value: await medianTime(() => parser.parse(xml), 3) }
  const figure = async (name: string, text: string): Promise<Figure> => ({
    name,
    value: await medianTime(() => parseTestResultsXml(text), 3),
    unit: 'ms',
    baseline,
    aim: 1,
  })
  // The figures are awaited in turn, so the two measurements don't overlap. The pattern removes
  // every end tag, that of the root included. The messages stay whole, since their angle brackets
  // are escaped.
  return [
    await figure('reading a result file of 10 MB', xml),
    await figure('the same without end tags', xml.replace(/<\/[\w-]+>/g, '')),
  ]
}
