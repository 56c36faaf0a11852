/*
 * Turns the output of a test runner into uniform test results, from a whole result file or from
 * one console line. For a file, the sections are flattened first, then one format after another is
 * scanned for elements, and a reader for that format picks the name, outcome, duration and message
 * from each. The readers and the console parser all end in toResult, which drops a row without a
 * name or a known outcome. Unreadable input therefore gives fewer rows or none, not an error.
 */
import type { TestCaseResult, TestOutcome } from './channels'
import { elementScanner, flattenSections, type ResultElement, textOf } from './result-elements'
import { splitTestName } from './test-tree'

/**
 * Each pattern must match the whole word. A word that none of them knows gives no outcome, so that
 * it isn't mistaken for a pass or a failure.
 */
const OUTCOME_WORDS: [TestOutcome, RegExp][] = [
  ['passed', /^(?:passed|pass|success|succeeded|true)$/i],
  ['failed', /^(?:failed|fail|error|false)$/i],
  ['skipped', /^(?:skipped|notexecuted|ignored|inconclusive)$/i],
]
/**
 * Case-sensitive and anchored to the start of the line, to keep ordinary log text from being read
 * as an outcome.
 */
const VSTEST_LINE = /^\s*(?<word>Passed|Failed|Skipped|Error)\s+(?<name>[A-Za-z_][\w.]*)/
const PROSE_LINE = /\btest\s+(?<name>[A-Za-z_][\w.]*)\s+(?<word>passed|failed|skipped)\b/i
const CLOCK_DURATION = /^(?:(\d+):)?(\d+):([\d.]+)$/

/**
 * These scanners match element names case-sensitively unless told otherwise, which is why
 * `message` and `Message` are separate. Attribute names are lower-cased by the scanner, so the
 * readers must ask for `testname`, not `testName`.
 */
const sysTestCases = elementScanner('test-case')
const sysTestFailures = elementScanner('failure')
const sysTestMessages = elementScanner('message')
const sysTestInfologs = elementScanner('infolog')
const sysTestErrors = elementScanner('error')
const trxResults = elementScanner('UnitTestResult')
const trxMessages = elementScanner('Message')
const genericCases = elementScanner('testcase|test|unittest', { ignoreCase: true })
const genericFailures = elementScanner('failure|error', { ignoreCase: true })

/** Reads SysTestConsole's own format, TRX or generic test case elements: the first of them that has rows. */
export function parseTestResultsXml(text: string): TestCaseResult[] {
  const xml = flattenSections(text)
  // Gives null instead of an empty list, so that `??` moves on to the next format.
  const read = (scan: typeof sysTestCases, toRow: (element: ResultElement) => TestCaseResult | null) => {
    const rows = Array.from(scan(xml), toRow).filter((row) => row !== null)
    return rows.length > 0 ? rows : null
  }
  const rows = read(sysTestCases, readSysTestCase) ?? read(trxResults, readTrxResult)
  if (rows) return rows
  // TRX declares its tests as UnitTest elements, which would be read as generic cases that passed.
  if (xml.includes('<TestDefinitions')) return []
  return read(genericCases, readGenericCase) ?? []
}

/** Recognises "Passed Class.method" and "… test Class.method passed". */
export function parseConsoleTestLine(line: string): TestCaseResult | null {
  const groups = (VSTEST_LINE.exec(line) ?? PROSE_LINE.exec(line))?.groups
  return toResult(groups?.name, normalizeOutcome(groups?.word), null, null)
}

function readSysTestCase({ attributes, content }: ResultElement) {
  // A pending case never ran, so it gives no row even if it claims success.
  if (attributes.get('execution') === 'pending') return null
  const [failure] = sysTestFailures(content)
  const [message] = sysTestMessages(failure?.content ?? '')
  // A thrown error is reported only in the infolog.
  const [infolog] = sysTestInfologs(content)
  const errors = Array.from(sysTestErrors(infolog?.content ?? ''), textOf)
  const texts = [message && textOf(message), ...errors].filter(Boolean)
  // The skipped flag beats success="true". Without a success value, an error text means failed;
  // with neither, the outcome is null and the row is dropped.
  const outcome =
    attributes.get('skipped') === 'true'
      ? 'skipped'
      : (normalizeOutcome(attributes.get('success')) ?? (texts.length > 0 ? 'failed' : null))
  // In this format `time` is in milliseconds.
  const durationMs = roundOrNull(Number.parseFloat(attributes.get('time') ?? ''))
  const isFailure = outcome === 'failed'
  return toResult(attributes.get('name'), outcome, durationMs, (isFailure && texts.join('\n')) || null)
}

function readTrxResult({ attributes, content }: ResultElement) {
  const [message] = trxMessages(content)
  return toResult(
    attributes.get('testname') ?? attributes.get('name'),
    normalizeOutcome(attributes.get('outcome')),
    parseDurationMs(attributes.get('duration')),
    message ? textOf(message) : null,
  )
}

function readGenericCase({ attributes, content }: ResultElement) {
  // Takes the first attribute that is present, even if its value is empty.
  const firstOf = (...names: string[]) =>
    names.map((name) => attributes.get(name)).find((value) => value !== undefined)
  const name = firstOf('name', 'testname', 'classname')
  const durationMs = parseDurationMs(firstOf('time', 'duration'))
  // A word that isn't a known outcome gives null here, and the child elements then decide.
  const stated = normalizeOutcome(firstOf('outcome', 'result', 'status'))
  if (stated) return toResult(name, stated, durationMs, null)
  // The start tag alone decides, so that a malformed failure is never read as a pass.
  if (/<(?:failure|error)[\s/>]/i.test(content)) {
    const [failure] = genericFailures(content)
    // The text of the element is preferred to its `message` attribute. If the element was too
    // malformed to scan, the test still fails, with a null message.
    const message = failure && (textOf(failure) || failure.attributes.get('message'))
    return toResult(name, 'failed', durationMs, message || null)
  }
  return toResult(name, /<skipped[\s/>]/i.test(content) ? 'skipped' : 'passed', durationMs, null)
}

function toResult(
  name: string | undefined,
  outcome: TestOutcome | null,
  durationMs: number | null,
  message: string | null,
): TestCaseResult | null {
  if (!name || !outcome) return null
  // A row of a data-driven test can carry its data: "Class.method(1.5)".
  const dataStart = name.includes('(') ? name.indexOf('(') : name.length
  const data = name.slice(dataStart)
  const { className, method } = splitTestName(name.slice(0, dataStart).trimEnd())
  if (data && outcome === 'failed') message = [data, message].filter(Boolean).join(': ')
  return { className, method, outcome, durationMs, message }
}

function normalizeOutcome(word = ''): TestOutcome | null {
  return OUTCOME_WORDS.find(([, words]) => words.test(word))?.[0] ?? null
}

/** Reads "hh:mm:ss.fff", "mm:ss" or a number of seconds. */
function parseDurationMs(text = ''): number | null {
  // "1:05" has no hours and gives 65,000 ms. Text that isn't a clock time falls through as
  // seconds, and empty text becomes NaN and then null.
  const [, hours = '0', minutes = '0', seconds = text] = CLOCK_DURATION.exec(text.trim()) ?? []
  return roundOrNull(((Number(hours) * 60 + Number(minutes)) * 60 + Number.parseFloat(seconds)) * 1000)
}

function roundOrNull(value: number): number | null {
  return Number.isFinite(value) ? Math.round(value) : null
}
